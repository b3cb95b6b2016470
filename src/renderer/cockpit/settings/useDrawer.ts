import { useEffect, useState } from 'react'

export type Drawer = ReturnType<typeof useDrawer>

const PLACE = 'cockpit.quickSettingsOpen'

/** Whether the settings are open, which is stored for the next time. They are read again when they open. */
export function useDrawer(readAgain: () => void) {
  const [isOpen, setOpen] = useState(readStoredOpen)

  useEffect(() => {
    try {
      localStorage.setItem(PLACE, `${isOpen}`)
    } catch (error) {
      console.warn('[Cockpit] The next time, the settings are closed:', error)
    }
  }, [isOpen])

  function toggle() {
    if (!isOpen) readAgain()
    setOpen(!isOpen)
  }

  return { isOpen, toggle }
}

function readStoredOpen(): boolean {
  try {
    return localStorage.getItem(PLACE) === 'true'
  } catch {
    return false
  }
}
