export { MIME_MAP, mimeTypeForExtension } from './mimeTypes.ts'
export { registerTavikFileScheme, serveTavikFiles } from './scheme.ts'
