export { registerMediaHandlers } from './channels.ts'
export { generateChiefAudio, type KeyedProvider } from './speech.ts'
