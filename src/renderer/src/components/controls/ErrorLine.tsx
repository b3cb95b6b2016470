export { ErrorLine } from '../../../shared/ErrorLine.tsx'
