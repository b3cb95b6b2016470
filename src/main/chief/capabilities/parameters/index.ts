export { matchByIdOrName } from './match.ts'
export {
  detailsOfReference,
  nameOfReference,
  stripRefs,
  type Validation,
  validateAndResolve,
  workQuoted,
  workTold,
} from './validate.ts'
