import { macOnlyGuard, runAppleScript } from '../../../frame/desktopAccess/index.ts'
import type { BrowserInfo, TabEvaluation } from '../types.ts'
import { browserForBundleId } from './browsers.ts'
import { explainFailure } from './failures.ts'
import { escapeForAppleScript, SCRIPT_TIMEOUT_MS, whileRunning } from './scripts.ts'

/** The services whose meetings take place in a tab. */
const ORIGIN_ALLOWLIST = [
  'https://meet.google.com/',
  'https://teams.microsoft.com/',
  'https://teams.live.com/',
  'https://teams.cloud.microsoft/',
]
const MIN_URL_MATCH = 4

const SEP = '\u001e'
const NO_TAB = `${SEP}NO_TAB${SEP}`
const MULTI_TAB = `${SEP}MULTI_TAB${SEP}`

/** Writes an expression as AppleScript text. Line breaks become blanks, so the expression must not depend on them. */
const asAppleScriptString = (text: string) => `"${escapeForAppleScript(text.replace(/[\r\n]+/g, ' '))}"`

const isEvaluableTabUrl = (url: string) => ORIGIN_ALLOWLIST.some(origin => url.startsWith(origin))

/** Asks the one tab in which a meeting takes place for the value of an expression. */
export async function evaluateInMatchingTab(
  bundleId: string,
  urlMatch: string,
  expression: string,
): Promise<TabEvaluation> {
  const refusal = macOnlyGuard('Reading a meeting window in your browser')
  if (refusal) return { ok: false, error: refusal }
  const fragment = urlMatch.trim()
  if (fragment.length < MIN_URL_MATCH) {
    return { ok: false, error: `refusing to evaluate: "${urlMatch}" is too unspecific to name a page` }
  }
  const browser = browserForBundleId(bundleId)
  if (!browser) return { ok: false, error: `${bundleId} is not a browser I can read.` }
  const answer = await runAppleScript(tabScript(browser, fragment, expression), {
    timeoutMs: SCRIPT_TIMEOUT_MS,
  })
  return answer.ok
    ? parseTabEvalStdout(answer.output, browser.name, fragment)
    : { ok: false, error: explainFailure(answer, browser.name) }
}

/**
 * Finds the tab and evaluates the expression there. It remembers tabs by number, since one browser can't pass on a tab
 * itself.
 */
function tabScript({ name, family }: BrowserInfo, fragment: string, expression: string): string {
  const isAllowed = ORIGIN_ALLOWLIST.map(origin => `address starts with "${origin}"`).join(' or ')
  const js = asAppleScriptString(expression)
  const found = 'tab foundTab of window foundWindow'
  const work = family === 'chromium' ? `execute ${found} javascript ${js}` : `do JavaScript ${js} in ${found}`
  return whileRunning(
    name,
    `tell application "${name}"
  set matches to 0
  repeat with w from 1 to count of windows
    repeat with t from 1 to count of tabs of window w
      set address to (URL of tab t of window w) as text
      if (${isAllowed}) and address contains ${asAppleScriptString(fragment)} then
        set matches to matches + 1
        if matches is 1 then set {foundWindow, foundTab, foundAddress} to {w, t, address}
      end if
    end repeat
  end repeat
  if matches is 0 then return "${NO_TAB}"
  if matches > 1 then return "${MULTI_TAB}"
  return foundAddress & "${SEP}" & (${work})
end tell`,
  )
}

function parseTabEvalStdout(output: string, browser: string, fragment: string): TabEvaluation {
  if (output === NO_TAB) return { ok: false, noMatch: true, error: `no ${browser} tab matched ${fragment}` }
  if (output === MULTI_TAB) {
    const error = `more than one ${browser} tab matched ${fragment} — refusing to guess which one`
    return { ok: false, multiMatch: true, error }
  }
  const end = output.indexOf(SEP)
  if (end < 0) return { ok: false, error: `unexpected response from ${browser}` }
  if (!isEvaluableTabUrl(output.slice(0, end))) {
    return { ok: false, error: `refusing the result: ${browser} matched a tab outside the allowed origins` }
  }
  const value = output.slice(end + 1)
  return { ok: true, value: browser === 'Arc' ? unquoted(value) : value }
}

/** Arc puts the text that a script returns into quotes. */
function unquoted(value: string): string {
  try {
    return String(JSON.parse(value))
  } catch {
    return value
  }
}
