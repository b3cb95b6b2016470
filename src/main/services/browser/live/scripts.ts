import { runAppleScript, type ScriptResult } from '../../../frame/desktopAccess/index.ts'
import type { BrowserInfo } from '../types.ts'
import { browserNamed } from './browsers.ts'
import { explainFailure } from './failures.ts'

/** How long a page may take to answer. */
export const SCRIPT_TIMEOUT_MS = 8000

/**
 * Writes a page's script as a part of an AppleScript string. Its line breaks are kept, since scripts can depend on
 * them.
 */
export const escapeForAppleScript = (js: string): string =>
  js.replace(/["\\]/g, '\\$&').replace(/\r?\n/g, '\\n')

/** Asks a browser only if it runs, or macOS would start it. */
export const whileRunning = (name: string, script: string): string =>
  `if application "${name}" is not running then error number -600\n${script}`

/** Runs a page script in a tab, the front one if no other is named. */
export function jsScript({ name, family }: BrowserInfo, js: string): string {
  const text = `"${escapeForAppleScript(js)}"`
  const work =
    family === 'chromium'
      ? `execute active tab of front window javascript ${text}`
      : `do JavaScript ${text} in current tab of front window`
  return whileRunning(name, `tell application "${name}" to ${work}`)
}

/** The page that the user has approved. */
export interface ApprovedPage {
  readonly browser: string
  readonly url: string
}

export type PageAnswer<Result> =
  | { readonly ok: true; readonly url: string; readonly title: string; readonly result: Result }
  | { readonly ok: false; readonly error: string; readonly isLate?: boolean }

interface Payload<Result> {
  readonly url: string
  readonly title: string
  readonly result?: Result
}

/**
 * Runs a function, given as its text, on the page in front. With an approved address it runs there only: the page
 * itself looks where it is before anything else happens.
 */
export async function runJs<Result>(
  { browser: name, url: approved }: { readonly browser: string; readonly url?: string },
  work: string,
  nothing: string,
  signal?: AbortSignal,
): Promise<PageAnswer<Result>> {
  const browser = browserNamed(name)
  if (!browser) return { ok: false, error: `${name} is not a browser I can read.` }
  const js = `(() => {
    const approved = ${JSON.stringify(approved ?? null)};
    const page = { url: location.href, title: document.title };
    if (approved !== null && approved !== page.url) return JSON.stringify(page);
    return JSON.stringify({ ...page, result: (${work})() });
  })()`
  const answer = await runAppleScript(jsScript(browser, js), { timeoutMs: SCRIPT_TIMEOUT_MS, signal })
  if (!answer.ok) return { ok: false, error: explainFailure(answer, name), isLate: answer.isLate }

  const payload = parse<Payload<Result>>(answer)
  if (!payload) return { ok: false, error: `unexpected response from ${name}` }
  const { url, title, result } = payload
  if (result === undefined) {
    const error = `the page changed after you approved it — you approved ${approved}, but the browser is now showing ${url || 'a different page'}. ${nothing} Ask me again if you want the current page.`
    return { ok: false, error }
  }
  return { ok: true, url, title, result }
}

/** Reads what a page's script has returned. One browser puts texts into quotes once more. */
function parse<T extends object>({ output }: Extract<ScriptResult, { ok: true }>): T | null {
  try {
    const value: T | string | null = JSON.parse(output)
    return typeof value === 'string' ? JSON.parse(value) : value
  } catch {
    return null
  }
}
