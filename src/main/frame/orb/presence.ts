import type { ChiefState, ChiefStateChange } from '../../../contract/index.ts'
import { moveToCorner } from './aside.ts'
import { sendOverlayEvent, setMovable, showHearing } from './window.ts'

const PREVIEW_MS = 5000
const HEARING: readonly ChiefState[] = ['listening', 'engaged', 'meeting']
const BUSY: readonly ChiefState[] = ['thinking', 'speaking']

let current: ChiefStateChange = { state: 'idle' }
/** What the settings show in its place for a while. */
let preview: ChiefStateChange | null = null

/** Why the chief is listening now, whatever else it does. */
const listening = new Set<string>()

export const chiefState = (): ChiefState => current.state

export const shownState = (): ChiefStateChange => preview ?? current

export function showMicrophone(use: 'talk' | 'conversation' | 'meeting', isOpen: boolean): void {
  if (isOpen) listening.add(use)
  else listening.delete(use)
  broadcastChiefState(current.state, current)
}

/** Tells what the chief is doing. */
export function broadcastChiefState(
  state: ChiefState,
  extra: Pick<ChiefStateChange, 'intensity' | 'context'> = {},
): void {
  const isHearing = listening.size > 0 || HEARING.includes(state)
  current = { ...extra, state: atRest(state), isHearing }
  preview = null
  showHearing(isHearing)
  tellState()
}

/** The state after something has ended: during a meeting, the chief is in that. */
function atRest(state: ChiefState): ChiefState {
  if (state !== 'idle' && state !== 'meeting') return state
  return listening.has('meeting') ? 'meeting' : 'idle'
}

/** Tells the orb's page the current state, also when it has just been loaded. */
export const tellState = (): void => sendOverlayEvent('chief:stateChange', shownState())

/** Has the orb's window follow a state: where it is, and whether it can be moved. */
export function setOverlayState(state: ChiefState): void {
  setMovable(!BUSY.includes(state))
  if (state === 'acting') moveToCorner()
}

/** Shows for a while what the orb looks like in a state, unless the chief itself has something to show. */
export function previewState(state: ChiefState): void {
  const shown = { state, intensity: 0.8, context: 'settings', isHearing: listening.size > 0 }
  const show = (next: typeof preview) => {
    preview = next
    tellState()
    setOverlayState(shownState().state)
  }
  show(shown)
  setTimeout(() => preview === shown && show(null), PREVIEW_MS)
}
