export { asText, traceOf } from './asText.ts'
export { hideSecret, withoutSecrets } from './secrets.ts'
export { ExplainedError, forUser, identifierInWords, isFileHeld, messageOf } from './sentences.ts'
