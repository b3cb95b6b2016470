export { matchByIdOrName } from './match.ts'
export { detailsOfReference, nameOfReference, validateAndResolve } from './validate.ts'
