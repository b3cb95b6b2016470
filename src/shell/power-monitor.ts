import { EventEmitter } from 'node:events'

/** Never reports anything: without Electron, the system only ends the application with a signal. */
export const powerMonitor = new EventEmitter()
