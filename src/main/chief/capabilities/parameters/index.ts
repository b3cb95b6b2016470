export { matchByIdOrName } from './match.ts'
export { detailsOfReference, nameOfReference, validateAndResolve, workQuoted } from './validate.ts'
