export { matchByIdOrName } from './match.ts'
export { nameOfReference, validateAndResolve } from './validate.ts'
