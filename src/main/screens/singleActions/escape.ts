import { globalShortcut } from 'electron'
import { holdShortcut, releaseShortcut } from '../../frame/desktopAccess/index.ts'
import { broadcastChiefState, setOverlayState } from '../../speech/voice/index.ts'

const KEY = 'Escape'

/** Ends something that is under way on the user's screen. */
type Stop = () => void

const stops = new Set<Stop>()
let isNeededElsewhere = false

/**
 * Lets the user end something with Escape, from any application. The function that it returns has to be called when it
 * has ended by itself.
 */
export function endWithEscape(stop: Stop): () => void {
  stops.add(stop)
  holdKey()
  return () => {
    stops.delete(stop)
    holdKey()
  }
}

/** Leaves Escape to other applications for a while, so that it can be pressed there. */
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

/** Registers Escape only while there is something to end, since other applications don't get it meanwhile. */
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
