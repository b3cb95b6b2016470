import type { FrontmostApp } from '../../contract/index.ts'
import { ExplainedError } from '../errors/index.ts'
import { measureFrontmost } from './frontmost.ts'

export { runAppleScript, type ScriptLimits, type ScriptResult } from './osascript.ts'
export { isSupportedHere, macOnlyGuard, unsupportedMessage } from './platforms.ts'

/** A control of another application, by the number under which it was listed. */
export interface AppElement {
  readonly ref: number
  readonly role: string
  readonly name: string
  readonly enabled: boolean
}

export type ElementSnapshot =
  | { readonly ok: true; readonly elements: readonly AppElement[] }
  | { readonly ok: false; readonly error?: string }

export type ElementActionResult =
  { readonly ok: true; readonly performed: string } | { readonly ok: false; readonly error?: string }

/** The reach into other applications, the same on every system. */
export interface PlatformAdapter {
  getFrontmost(): Promise<FrontmostApp | null>
  snapshotElements(appId: string): Promise<ElementSnapshot>
  performOnElement(
    appId: string,
    ref: number,
    action: 'press' | 'setValue' | 'focus',
    options: { readonly text?: string; readonly expect?: string },
  ): Promise<ElementActionResult>
}

export type AppTargetResolution =
  { readonly ok: true; readonly bundleId: string } | { readonly ok: false; readonly reason: string }

export type WindowLocation =
  { readonly found: true } | { readonly found: false; readonly reason: string; readonly message: string }

const NOT_YET = 'Working with other applications is not available yet.'

const adapter: PlatformAdapter = {
  getFrontmost: async () => (process.platform === 'darwin' ? measureFrontmost() : null),
  snapshotElements: async () => ({ ok: false, error: NOT_YET }),
  performOnElement: async () => ({ ok: false, error: NOT_YET }),
}

export const getPlatformAdapter = (): PlatformAdapter => adapter

export async function resolveAppTarget(_nameOrBundleId: string): Promise<AppTargetResolution> {
  return { ok: false, reason: NOT_YET }
}

export async function locateWindow(_target: string): Promise<WindowLocation> {
  throw new ExplainedError(NOT_YET)
}
