import type { PlatformAdapter } from './adapter.ts'
import { macAdapter } from './mac/adapter.ts'
import { windowsAdapter } from './windows/adapter.ts'

export type {
  ActivationResult,
  AddressableElement,
  DispatchReadback,
  ElementSnapshot,
  PlatformAdapter,
  TypingOptions,
} from './adapter.ts'
export {
  type CaptureTransform,
  captureForModel,
  captureForUser,
  globalToModel,
  MODEL_SPACE_WIDTH,
  type ModelCapture,
  modelToGlobal,
  smallPicture,
  takePicture,
} from './capture.ts'
export { companionPath, replyIn } from './companion.ts'
export { centreOf, contains, registerDisplayChangeListener } from './displays.ts'
export { distinct, findListed, labelOf, noteOnRepeated, roleOf } from './elements.ts'
export { canonicalCombo } from './keys/combination.ts'
export { normalizeKeyCode } from './keys/library.ts'
export { DISPATCH_READBACK_SETTLE_MS, dCursor, dTopology } from './mac/dispatch.ts'
export {
  howToLetControl,
  runAppleScript,
  type ScriptFailure,
  type ScriptLimits,
  type ScriptResult,
} from './osascript.ts'
export { holdShortcut, releaseShortcut } from './ownShortcuts.ts'
export { letClicksThrough } from './ownWindows.ts'
export { askFor, listedName, type Permission } from './permissions.ts'
export { isSupportedHere, macOnlyGuard, unsupportedMessage } from './platforms.ts'
export { powerShell } from './powershell.ts'
export { registryText } from './registry.ts'
export { type AppTargetResolution, resolveAppTarget } from './resolveTarget.ts'
export { isSameSpot, isSameWindow } from './sameSpot.ts'
export { listWindows, locateWindow, type WindowInfo, type WindowLocation } from './windowList.ts'
export { addressField } from './windows/uia.ts'

/**
 * The adapter for this system. Linux shares that of Windows for pointer, keys and pictures; all else fails there with a
 * sentence that says so.
 */
export const getPlatformAdapter = (): PlatformAdapter =>
  process.platform === 'darwin' ? macAdapter : windowsAdapter
