export { asText, traceOf } from './asText.ts'
export { hideSecret, withoutSecrets } from './secrets.ts'
export { ExplainedError, forUser, inWords, isHeld, messageOf } from './sentences.ts'
