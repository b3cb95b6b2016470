import './handle.ts'

export { installPlayerHost } from './host.ts'
