export { matchByIdOrName, type Resolution } from './match.ts'
export { validateAndResolve } from './validate.ts'
