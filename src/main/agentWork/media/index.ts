export { registerMediaHandlers } from './channels.ts'
export { drawPicture } from './generation.ts'
export { generateChiefAudio, type KeyedProvider } from './speech.ts'
