export { registerMediaHandlers } from './channels.ts'
export { generateImage } from './image.ts'
export type { KeyedProvider } from './keys.ts'
export { generateChiefAudio } from './speech.ts'
