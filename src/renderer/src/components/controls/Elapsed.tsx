import { useEffect, useState } from 'react'

/** How long something has been running, counting on: "2:14", and "1:02:14" after the first hour. */
export function Elapsed({ since }: { since: string }) {
  const [now, setNow] = useState(Date.now)
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), 1000)
    return () => clearInterval(timer)
  }, [])

  const seconds = Math.max(0, Math.floor((now - Date.parse(since)) / 1000))
  const [hours, minutes] = [Math.floor(seconds / 3600), Math.floor(seconds / 60) % 60]
  const parts = hours > 0 ? [hours, twoDigits(minutes)] : [minutes]
  return <>{[...parts, twoDigits(seconds % 60)].join(':')}</>
}

const twoDigits = (number: number) => String(number).padStart(2, '0')
