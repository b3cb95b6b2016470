import type { GlobalShortcut } from 'electron'
import { hasPerson, onAct } from './person.ts'

const registered = new Map<string, () => void>()

/** A browser can't listen to keys outside its windows: without a person who presses them, none can be had. */
export const globalShortcut: Pick<
  GlobalShortcut,
  'register' | 'unregister' | 'unregisterAll' | 'isRegistered'
> = {
  register(accelerator, callback) {
    if (!hasPerson() || registered.has(accelerator)) return false
    registered.set(accelerator, callback)
    return true
  },
  unregister: accelerator => void registered.delete(accelerator),
  unregisterAll: () => registered.clear(),
  isRegistered: accelerator => registered.has(accelerator),
}

onAct<{ accelerator: string }>('globalShortcut.press', ({ accelerator }) => registered.get(accelerator)?.())
