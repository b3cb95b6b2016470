export { mimeTypeForExtension } from './mimeTypes.ts'
export { serveTavikFiles } from './scheme.ts'
