import { app } from 'electron'
import type { BrowserStatus, BrowserTab } from '../../../contract/index.ts'
import { ExplainedError } from '../errors/index.ts'
import { getJson } from '../http/index.ts'

/** The port that browsers take unless they are told another. */
export const DEFAULT_PORT = 9222

export type DebuggableTab = BrowserTab & { readonly webSocketDebuggerUrl: string }

/** What the browser that the user has started with this debugging port answers there. */
async function ask<Answer>(port: number, path: string): Promise<Answer> {
  if (app.commandLine.getSwitchValue('remote-debugging-port') === String(port)) {
    throw new ExplainedError('This port leads into DuvevOV’s own windows, and only the user works in them.')
  }
  try {
    return await getJson<Answer>(`http://127.0.0.1:${port}${path}`, { timeoutMs: 5000 })
  } catch (cause) {
    throw new ExplainedError(
      `No browser can be worked in at port ${port}. Start Chrome with --remote-debugging-port=${port} and, so that it listens, a --user-data-dir of its own.`,
      undefined,
      { cause },
    )
  }
}

/** The open tabs, the one that was last in front first. */
export async function listTabs(port = DEFAULT_PORT): Promise<DebuggableTab[]> {
  const entries = await ask<BrowserTab[]>(port, '/json')
  return entries.filter(
    (entry): entry is DebuggableTab => entry.type === 'page' && Boolean(entry.webSocketDebuggerUrl),
  )
}

export async function getFrontTab(port?: number): Promise<DebuggableTab | null> {
  const [front = null] = await listTabs(port).catch(() => [])
  return front
}

export const hostOfTab = ({ url }: BrowserTab): string | null =>
  URL.canParse(url) ? new URL(url).hostname : null

export async function browserStatus(port = DEFAULT_PORT): Promise<BrowserStatus> {
  const reachable = await ask(port, '/json/version').then(
    () => true,
    () => false,
  )
  const tabs = reachable ? await listTabs(port).catch(() => []) : []
  return { reachable, hostname: tabs[0] ? hostOfTab(tabs[0]) : null, tabCount: tabs.length, tabs }
}
