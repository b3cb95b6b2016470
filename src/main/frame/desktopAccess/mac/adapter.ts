import { systemPreferences } from 'electron'
import { ExplainedError } from '../../errors/index.ts'
import type { PlatformAdapter } from '../adapter.ts'
import { resolveKey } from '../keys/mac.ts'
import { howToLetControl, runAppleScript } from '../osascript.ts'
import { isOwnShortcut, OWN_SHORTCUT } from '../ownShortcuts.ts'
import { typeElsewhere } from '../ownWindows.ts'
import { listedName, missingAccess } from '../permissions.ts'
import { boundsOf, checkActivation, displayInfos, targetsIn } from '../targets.ts'
import { listWindows } from '../windowList.ts'
import * as dispatch from './dispatch.ts'
import * as measure from './measure.ts'

/** The id if it can safely stand in a script; else null. */
const safeAppId = (appId: string) => (/^[A-Za-z0-9._-]+$/.test(appId) ? appId : null)

function refusedControls() {
  const error = missingAccess()
  return error ? ({ ok: false, error } as const) : undefined
}

export const macAdapter: PlatformAdapter = {
  checkPermissions: () => ({
    accessibility: systemPreferences.isTrustedAccessibilityClient(false),
    screenRecording: systemPreferences.getMediaAccessStatus('screen'),
    listedName: listedName(),
  }),
  getDisplays: displayInfos,
  listTargets: async () => targetsIn(await listWindows()),
  async activateTarget(appId) {
    if (!safeAppId(appId)) return { ok: false, measuredFrontmost: null, reason: `Invalid appId: ${appId}` }
    const script = await runAppleScript(`tell application id "${appId}" to activate`)
    let refused = script.ok ? undefined : howToLetControl(script, appId)
    const measured = await checkActivation(appId, () =>
      measure.measureFrontmost(why => {
        refused ??= howToLetControl(why, 'System Events')
      }),
    )
    // A slow application can be in front all the same.
    return measured.ok || !refused ? measured : { ...measured, reason: refused }
  },
  snapshotElements: async appId => refusedControls() ?? dispatch.dAxSnapshot(appId),
  performOnElement: async (...action) => refusedControls() ?? dispatch.dAxPerform(...action),
  nameAt: dispatch.dAxNameAt,
  getFrontmost: () => measure.measureFrontmost(),
  getKeyWindow: measure.measureKeyWindow,
  getFocusedElement: measure.measureFocusedElement,
  async getModalState(appId) {
    if (safeAppId(appId)) return measure.measureModalState(appId)
    return { supported: false, modal: false, detail: `Invalid appId: ${appId}` }
  },
  windowBounds: async (appId, index) => boundsOf(targetsIn(await listWindows()), appId, index),
  async startDispatcher() {
    const why = missingAccess()
    if (why) throw new ExplainedError(why)
    await dispatch.startDispatcher()
  },
  stopDispatcher: async () => dispatch.stopDispatcher(),
  dispatchClick: dispatch.dClick,
  dispatchMove: dispatch.dMove,
  dispatchDrag: dispatch.dDrag,
  dispatchScroll: dispatch.dScroll,
  dispatchType: (text, { signal, pauseMs } = {}) =>
    typeElsewhere(until => dispatch.dType(text, until, pauseMs), signal),
  async dispatchKey(combo) {
    const stroke = resolveKey(combo)
    if (!stroke.ok) return stroke
    if (isOwnShortcut(combo)) return { ok: false, reason: OWN_SHORTCUT }
    await typeElsewhere(() => dispatch.dKey(stroke.keycode, stroke.flags))
    return { ok: true }
  },
  cursorLocation: dispatch.dCursor,
}
