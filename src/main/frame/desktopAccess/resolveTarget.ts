import { runAppleScript } from './osascript.ts'
import { macOnlyGuard } from './platforms.ts'
import { targetIdOf } from './targets.ts'
import { listWindows, windowsCalled } from './windowList.ts'

export type AppTargetResolution =
  | {
      readonly ok: true
      /** The target id, whatever the system. */
      readonly bundleId: string
      readonly method: 'cache' | 'bundle-id' | 'launch-services' | 'running-apps'
      readonly input: string
    }
  | { readonly ok: false; readonly input: string; readonly reason: string; readonly tried: readonly string[] }

/**
 * Target ids by the name that was asked for. They are only kept on macOS: on Windows, an application has another one
 * after each start.
 */
const known = new Map<string, string>()

const looksLikeBundleId = (text: string) => /^[A-Za-z0-9-]+(?:\.[A-Za-z0-9-]+)+$/.test(text)

/** The target id of an application that people or models name loosely. */
export async function resolveAppTarget(nameOrBundleId: string): Promise<AppTargetResolution> {
  const input = nameOrBundleId.trim()
  if (!input) return { ok: false, input, reason: 'No target application was provided.', tried: [] }
  if (process.platform === 'win32') return resolveOnWindows(input)
  const unsupported = macOnlyGuard('Resolving an application by name')
  if (unsupported) return { ok: false, input, reason: unsupported, tried: [] }

  const cached = known.get(input.toLowerCase())
  if (cached) return { ok: true, bundleId: cached, method: 'cache', input }
  return resolveOnMac(input)
}

async function resolveOnMac(input: string): Promise<AppTargetResolution> {
  const found = (bundleId: string, method: 'bundle-id' | 'launch-services' | 'running-apps') => {
    known.set(input.toLowerCase(), bundleId)
    return { ok: true, bundleId, method, input } as const
  }
  // macOS knows "Microsoft Excel" only. If it doesn't tell its windows either, the name stays unknown.
  const inWindows = async () => windowsCalled(await listWindows().catch(() => []), input)[0]?.bundleId
  if (looksLikeBundleId(input)) {
    // It may as well be a name, such as "zoom.us". A guess isn't kept, since that may be opened later.
    const own = await inWindows()
    return own ? found(own, 'running-apps') : { ok: true, bundleId: input, method: 'bundle-id', input }
  }

  const name = input.replace(/["\\]/g, '')
  const registered = await ask(`id of app "${name}"`)
  if (looksLikeBundleId(registered)) return found(registered, 'launch-services')
  const running = await ask(
    `tell application "System Events" to get bundle identifier of first process whose name is "${name}"`,
  )
  if (looksLikeBundleId(running)) return found(running, 'running-apps')
  const open = await inWindows()
  if (open) return found(open, 'running-apps')
  return {
    ok: false,
    input,
    reason: `Couldn't resolve '${input}' to an application — tried bundle-id check, Launch Services, and running apps. Ask me to use the app's exact name (as it appears in the menu bar) or its bundle id.`,
    tried: [
      'bundle-id shape: not reverse-DNS',
      `Launch Services (id of app "${name}"): ${registered || 'no match'}`,
      `running apps (System Events process "${name}"): ${running || 'no match'}`,
    ],
  }
}

async function ask(script: string): Promise<string> {
  const result = await runAppleScript(script)
  return result.ok ? result.output.trim() : ''
}

async function resolveOnWindows(input: string): Promise<AppTargetResolution> {
  const [window] = windowsCalled(await listWindows(), input)
  if (window) return { ok: true, bundleId: targetIdOf(window), method: 'running-apps', input }
  return {
    ok: false,
    input,
    reason: `Couldn't find a running app named '${input}' on Windows. Ask me to use the exact process name (as it appears in Task Manager).`,
    tried: [`running windows: no process named '${input}'`],
  }
}
