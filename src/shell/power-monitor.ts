import { EventEmitter } from 'node:events'
import { createEvent } from './event.ts'
import { onAct } from './person.ts'
import { windows } from './window/fleet.ts'

/** Reports only what a test does: without Electron, the system only ends the application with a signal. */
export const powerMonitor = new EventEmitter()

onAct('powerMonitor.suspend', () => powerMonitor.emit('suspend'))
onAct('powerMonitor.resume', () => powerMonitor.emit('resume'))
onAct('powerMonitor.shutdown', () => {
  if (process.platform !== 'win32') return void powerMonitor.emit('shutdown', createEvent())
  // There, only windows are told, and the process is gone at once.
  for (const window of windows.values()) window.emit('session-end', createEvent({ reasons: ['shutdown'] }))
  process.kill(process.pid, 'SIGKILL')
})
