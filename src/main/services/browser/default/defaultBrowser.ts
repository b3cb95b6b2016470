import { execFile } from 'node:child_process'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { registryText, runAppleScript } from '../../../frame/desktopAccess/index.ts'
import { browserForBundleId } from '../live/browsers.ts'

const run = promisify(execFile)
const TIME_LIMIT_MS = 3000

export interface DefaultBrowser {
  /** On Windows, what the system knows the browser by. */
  readonly bundleId?: string
  readonly name?: string
}

/** The browser that opens web addresses; an empty record if the system doesn't tell. */
export async function resolveDefaultBrowser(): Promise<DefaultBrowser> {
  try {
    return await (process.platform === 'win32' ? onWindows() : onMac())
  } catch {
    return {}
  }
}

const HANDLERS = 'Library/Preferences/com.apple.LaunchServices/com.apple.launchservices.secure.plist'
const SAFARI = 'com.apple.safari'

interface Handler {
  readonly LSHandlerURLScheme?: string
  readonly LSHandlerRoleAll?: string
}

async function onMac(): Promise<DefaultBrowser> {
  const args = ['-convert', 'json', '-o', '-', join(homedir(), HANDLERS)]
  const { stdout } = await run('plutil', args, { timeout: TIME_LIMIT_MS })
  const { LSHandlers = [] }: { LSHandlers?: readonly Handler[] } = JSON.parse(stdout)
  const handles = (scheme: string) =>
    LSHandlers.find(({ LSHandlerURLScheme }) => LSHandlerURLScheme === scheme)
  // Somebody who has never chosen a browser has no entry, and uses Safari.
  const bundleId = (handles('https') ?? handles('http'))?.LSHandlerRoleAll ?? SAFARI
  return { bundleId, name: browserForBundleId(bundleId)?.name ?? (await nameFromFinder(bundleId)) }
}

async function nameFromFinder(bundleId: string): Promise<string | undefined> {
  if (!/^[\w.-]+$/.test(bundleId)) return undefined
  const script = `tell application "Finder" to get name of application file id "${bundleId}"`
  const result = await runAppleScript(script, { timeoutMs: TIME_LIMIT_MS })
  return (result.ok && result.output.trim().replace(/\.app$/i, '')) || undefined
}

const CHOICES = 'HKCU\\Software\\Microsoft\\Windows\\Shell\\Associations\\UrlAssociations\\https'

async function onWindows(): Promise<DefaultBrowser> {
  // Newer versions of Windows keep the choice in the first place, and a former one in the second.
  const chosen = await registryText(`${CHOICES}\\UserChoiceLatest\\ProgId`, 'ProgId').catch(() => undefined)
  const bundleId = (chosen ?? (await registryText(`${CHOICES}\\UserChoice`, 'ProgId')))?.split(/\s/)[0]
  if (!bundleId) return {}
  const name = await registryText(`HKCR\\${bundleId}\\Application`, 'ApplicationName').catch(() => undefined)
  // A name that begins so isn't one: it only says where the system keeps it.
  return { bundleId, name: name?.startsWith('@') ? undefined : name }
}
