import { EventEmitter } from 'node:events'

/** Says nothing: here the system ends an application by a signal alone. */
export const powerMonitor = new EventEmitter()
