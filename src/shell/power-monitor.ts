import { EventEmitter } from 'node:events'
import { onAct } from './person.ts'

/** Reports only what a test does: without Electron, the system only ends the application with a signal. */
export const powerMonitor = new EventEmitter()

onAct('powerMonitor.suspend', () => powerMonitor.emit('suspend'))
onAct('powerMonitor.resume', () => powerMonitor.emit('resume'))
