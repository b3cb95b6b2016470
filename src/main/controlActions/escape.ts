import { globalShortcut } from 'electron'
import { holdShortcut, releaseShortcut } from '../control/index.ts'
import { broadcastChiefState, setOverlayState } from '../voice/index.ts'

const KEY = 'Escape'

/** Ends what is under way on the user's screen. */
type Stop = () => void

const stops = new Set<Stop>()
let isNeededElsewhere = false

/** Escape ends it from anywhere on the desktop, until the function that is returned says that it has ended by itself. */
export function endWithEscape(stop: Stop): () => void {
  stops.add(stop)
  holdKey()
  return () => {
    stops.delete(stop)
    holdKey()
  }
}

/** Presses of Escape reach other applications as long as the work takes. */
export async function withFreeEscape<Result>(work: () => Promise<Result>): Promise<Result> {
  isNeededElsewhere = true
  holdKey()
  try {
    return await work()
  } finally {
    isNeededElsewhere = false
    holdKey()
  }
}

/** The key is taken from other applications only while there is something for it to end. */
function holdKey(): void {
  const isWanted = stops.size > 0 && !isNeededElsewhere
  if (isWanted === globalShortcut.isRegistered(KEY)) return
  if (!isWanted) releaseShortcut(KEY)
  else if (!holdShortcut(KEY, endAll)) {
    console.warn('[Control] Another application holds the Escape key, so it can’t end what runs.')
  }
}

function endAll(): void {
  for (const stop of [...stops]) stop()
  setOverlayState('idle')
  broadcastChiefState('idle')
}
