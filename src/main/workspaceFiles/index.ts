export { mimeTypeForExtension } from './mimeTypes.ts'
export { registerTavikFileScheme, serveTavikFiles } from './scheme.ts'
