import { execFile } from 'node:child_process'
import { promisify } from 'node:util'
import { shell } from 'electron'
import { isSupportedHere, unsupportedMessage } from '../../../frame/desktopAccess/index.ts'
import { messageOf } from '../../../frame/errors/index.ts'
import type { BrowserOpenResult } from '../types.ts'
import { resolveDefaultBrowser } from './defaultBrowser.ts'

const run = promisify(execFile)
const PLATFORMS = ['darwin', 'win32']
const MAX_TABS = 8
const TIME_LIMIT_MS = 5000

/** Why an address can't be opened, or null. Local addresses can, since the user sees the page that opens. */
export function validateOpenUrl(raw: string): string | null {
  if (!raw.trim()) return 'empty URL'
  const url = URL.parse(raw)
  if (!url) return 'not a valid URL'
  if (!['http:', 'https:'].includes(url.protocol)) {
    return `refusing scheme '${url.protocol.slice(0, -1)}' — only http(s) pages may be opened`
  }
  if (url.username || url.password) return 'refusing a URL carrying credentials'
  return url.host ? null : 'URL has no host'
}

/** Shows pages to the user, in their own browser. */
export async function openInDefaultBrowser(urls: readonly string[]): Promise<BrowserOpenResult> {
  if (!isSupportedHere(PLATFORMS)) {
    const reason = unsupportedMessage('Opening pages in your browser', PLATFORMS)
    return { opened: [], refused: urls.map(url => ({ url, reason })) }
  }
  const opened: string[] = []
  const refused = urls
    .slice(MAX_TABS)
    .map(url => ({ url, reason: `not opened — at most ${MAX_TABS} tabs at once` }))
  for (const url of urls.slice(0, MAX_TABS)) {
    const reason = validateOpenUrl(url) ?? (await open(new URL(url).href))
    if (reason) refused.push({ url, reason })
    else opened.push(url)
  }
  return { opened, refused, browser: (await resolveDefaultBrowser()).name }
}

/** Opens one address. Answers why that has failed, or null. */
async function open(address: string): Promise<string | null> {
  try {
    if (process.platform === 'win32') await shell.openExternal(address)
    else await run('open', [address], { timeout: TIME_LIMIT_MS })
    return null
  } catch (error) {
    const said = (error as { stderr?: string }).stderr?.trim()
    return said || messageOf(error)
  }
}
