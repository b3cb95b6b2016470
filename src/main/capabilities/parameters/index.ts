export { matchByIdOrName } from './match.ts'
export { nameOfReference, subjectOfReference, validateAndResolve } from './validate.ts'
