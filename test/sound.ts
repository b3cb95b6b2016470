import { join } from 'node:path'

/** The path of a recording in `fixture/sound`. */
export const sound = (name: string): string => join(import.meta.dirname, 'fixture/sound', name)

/** Has the application's microphone play a recording again and again; for `start({ args })`. */
export const microphone = (name: string): string[] => [
  '--use-fake-device-for-media-stream',
  `--use-file-for-fake-audio-capture=${sound(name)}`,
]
