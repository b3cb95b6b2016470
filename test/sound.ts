import { join } from 'node:path'

/** The path of a recording from `fixture/sound`. */
export const sound = (name: string): string => join(import.meta.dirname, 'fixture/sound', name)

/** Options for `start({ args })` that let the microphone play a recording again and again. */
export const microphone = (name: string): string[] => [
  '--use-fake-device-for-media-stream',
  `--use-file-for-fake-audio-capture=${sound(name)}`,
]
