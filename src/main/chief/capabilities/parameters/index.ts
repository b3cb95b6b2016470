export { matchByIdOrName } from './match.ts'
export { detailsOfReference, nameOfReference, validateAndResolve, workQuoted, workTold } from './validate.ts'
