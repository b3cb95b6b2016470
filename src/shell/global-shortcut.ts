import type { GlobalShortcut } from 'electron'
import { checkAccelerator } from './accelerator.ts'
import { hasPerson, onAct } from './person.ts'
import { requireReady } from './ready.ts'

const registered = new Map<string, () => void>()

/**
 * A browser can't notice keys outside of its windows. Shortcuts only work if a test stands in for the person who
 * presses them.
 */
export const globalShortcut: Pick<
  GlobalShortcut,
  'register' | 'unregister' | 'unregisterAll' | 'isRegistered'
> = {
  register(accelerator, callback) {
    check(accelerator)
    if (!hasPerson() || registered.has(accelerator)) return false
    registered.set(accelerator, callback)
    return true
  },
  unregister(accelerator) {
    check(accelerator)
    registered.delete(accelerator)
  },
  unregisterAll() {
    requireReady(TOO_EARLY)
    registered.clear()
  },
  isRegistered(accelerator) {
    check(accelerator)
    return registered.has(accelerator)
  },
}

const TOO_EARLY = 'globalShortcut cannot be used before the app is ready'

function check(accelerator: string): void {
  requireReady(TOO_EARLY)
  checkAccelerator(accelerator)
}

onAct<{ accelerator: string }>('globalShortcut.press', ({ accelerator }) => registered.get(accelerator)?.())
