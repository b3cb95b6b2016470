export { asText, traceOf } from './asText.ts'
export { hideSecret, withoutSecrets } from './secrets.ts'
export { ExplainedError, forUser, inWords, messageOf } from './sentences.ts'
