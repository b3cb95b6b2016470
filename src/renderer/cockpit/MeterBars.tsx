import { useEffect, useRef } from 'react'
import { DEFAULT_PREFS } from '../../contract/overlay.ts'
import styles from './HudZone.module.css'
import { useMeterSource } from './meterSource.ts'

const NUM_BARS = 18
const BAR = { width: 6, gap: 4, least: 6 }
const WIDTH = NUM_BARS * (BAR.width + BAR.gap) - BAR.gap
const HEIGHT = 32
const EASED_MS = 120

/**
 * Shows how loud the user or the chief is speaking. It is drawn on a canvas: so many elements that change all the time
 * would hold up the orb above them.
 */
export function MeterBars({ color = DEFAULT_PREFS.accentColor }: { color?: string }) {
  const canvas = useRef<HTMLCanvasElement>(null)
  const shown = useRef<readonly number[]>(new Array(NUM_BARS).fill(0))
  const { bands } = useMeterSource().levels

  useEffect(() => {
    const from = shown.current
    const begin = performance.now()
    let frame = requestAnimationFrame(function ease(time) {
      const part = Math.min(1, Math.max(0, time - begin) / EASED_MS)
      shown.current = from.map((level, bar) => level + (levelOf(bands, bar) - level) * part)
      if (canvas.current) draw(canvas.current, shown.current, color)
      if (part < 1) frame = requestAnimationFrame(ease)
    })
    return () => cancelAnimationFrame(frame)
  }, [bands, color])

  return <canvas ref={canvas} className={styles.meter} style={{ width: WIDTH, height: HEIGHT }} />
}

const levelOf = (bands: readonly number[], bar: number) => Math.min(1, Math.max(0, bands[bar] ?? 0))

function draw(canvas: HTMLCanvasElement, levels: readonly number[], color: string): void {
  const pen = canvas.getContext('2d')
  if (!pen) return
  // Setting the size also clears the canvas.
  canvas.width = WIDTH * devicePixelRatio
  canvas.height = HEIGHT * devicePixelRatio
  pen.scale(devicePixelRatio, devicePixelRatio)
  pen.fillStyle = color
  for (const [bar, level] of levels.entries()) {
    const height = Math.max(BAR.least, level * HEIGHT)
    pen.globalAlpha = 0.35 + 0.55 * level
    pen.fillRect(bar * (BAR.width + BAR.gap), HEIGHT - height, BAR.width, height)
  }
}
