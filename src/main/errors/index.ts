export { ExplainedError, forUser, messageOf } from './sentences.ts'
