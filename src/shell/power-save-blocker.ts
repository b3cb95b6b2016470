import type { PowerSaveBlocker } from 'electron'
import { tell } from './person.ts'

type Kind = Parameters<PowerSaveBlocker['start']>[0]

const held = new Map<number, Kind>()
/** As in Electron, the first one is 0. */
let next = 0

/** Only tells a test what is held: nothing here keeps the computer awake. */
export const powerSaveBlocker: Pick<PowerSaveBlocker, 'start' | 'stop' | 'isStarted'> = {
  start(kind) {
    const id = next++
    held.set(id, kind)
    tell('powerSaveBlocker', [...held.values()])
    return id
  },
  stop(id) {
    const wasHeld = held.delete(id)
    if (wasHeld) tell('powerSaveBlocker', [...held.values()])
    return wasHeld
  },
  isStarted: id => held.has(id),
}
