import type { Rectangle } from 'electron'

/** The one display that windows find where there is none. */
export const screenArea: Readonly<Rectangle> = { x: 0, y: 0, width: 1920, height: 1080 }
