export { matchByIdOrName } from './match.ts'
export { validateAndResolve } from './validate.ts'
