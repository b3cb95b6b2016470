export { matchByIdOrName } from './match.ts'
export {
  detailsOfReference,
  nameOfReference,
  type Validation,
  validateAndResolve,
  workQuoted,
  workTold,
} from './validate.ts'
