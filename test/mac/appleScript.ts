import type { Page } from 'playwright-core'
import { type Ending, failed } from '../tools.ts'

export interface Mac {
  /** The tabs of the only browser window, the one in front first. */
  readonly tabs: Page[]
  running: readonly string[]
  frontmost: string
  /** Whether the user has let the application control others. */
  mayControl: boolean
  /** Whether the browser lets other applications run scripts in its pages. */
  allowsScripts: boolean
  /** Runs while a picture of the screen is taken. */
  duringPicture?: () => Promise<void>
}

/** An error in the user's language, with the apostrophes of macOS. Only its number is always the same. */
const refusal = (words: string, number: number) =>
  failed(`40:43: execution error: „Google Chrome“ hat einen Fehler erhalten: ${words} (${number})`)

const IDS: Readonly<Record<string, string>> = {
  Contacts: 'com.example.contacts',
  'Google Chrome': 'com.google.Chrome',
}

const TEXT = /"((?:\\.|[^"\\])*)"/.source
const IN_CALL = new RegExp(
  `address contains ${TEXT} then.*execute tab foundTab of window foundWindow javascript ${TEXT}`,
  's',
)
const IN_FRONT_TAB = new RegExp(`to execute active tab of front window javascript ${TEXT}$`)

/** Carries out the kinds of scripts that the application uses. It refuses what macOS and its browsers refuse. */
export async function runAppleScript(script: string, mac: Mac): Promise<Ending> {
  // That is asked of the system, and not of an application.
  const installed = /^id of app "(.+)"$/.exec(script)?.[1]
  if (installed) return installed in IDS ? { output: `${IDS[installed]}\n` } : refusal('Fehler.', -1728)
  if (!mac.mayControl) return refusal('Keine Berechtigung.', -1743)
  if (script.includes('frontmost is true'))
    return { output: `${mac.frontmost}\u001eThe application in front\n` }
  const wanted = /^tell application id "(.+)" to activate$/.exec(script)?.[1]
  if (wanted) {
    mac.frontmost = wanted
    return {}
  }
  if (script.includes('count of sheets')) return { output: 'NOWIN\n' }
  if (script.includes('of every process')) return { output: `${mac.running.join(', ')}\n` }

  const [, name = ''] = /^if application "(.+?)" is not running then error number -600\n/.exec(script) ?? []
  if (name !== 'Google Chrome') return refusal(`„${name}“ läuft nicht.`, -600)
  const [, fragment = '', asked = ''] = IN_CALL.exec(script) ?? []
  if (fragment) {
    const [call, ...others] = mac.tabs.filter(tab => tab.url().includes(withoutEscapes(fragment)))
    if (!call) return { output: '\u001eNO_TAB\u001e\n' }
    if (others.length > 0) return { output: '\u001eMULTI_TAB\u001e\n' }
    if (!mac.allowsScripts) return refusal('JavaScript ist ausgeschaltet.', 12)
    return { output: `${call.url()}\u001e${await runInTab(call, withoutEscapes(asked))}\n` }
  }
  const isAddress = script.endsWith('to get URL of active tab of front window')
  const work = IN_FRONT_TAB.exec(script)?.[1]
  if (work === undefined && !isAddress) return refusal('Syntaxfehler.', -2741)
  const [tab] = mac.tabs
  if (!tab) return refusal('„window 1“ kann nicht gelesen werden. Ungültiger Index.', -1719)
  if (work === undefined) return { output: `${tab.url()}\n` }
  if (!mac.allowsScripts) return refusal('JavaScript ist ausgeschaltet.', 12)
  return { output: `${await runInTab(tab, withoutEscapes(work))}\n` }
}

const withoutEscapes = (text: string) =>
  text.replace(/\\(.)/g, (_all, sign: string) => (sign === 'n' ? '\n' : sign))

/**
 * Runs a script in a tab. It sees the page, but not the variables of the page's own scripts, only those of earlier ones
 * like it.
 */
async function runInTab(tab: Page, expression: string): Promise<unknown> {
  const session = await tab.context().newCDPSession(tab)
  const { frameTree } = await session.send('Page.getFrameTree')
  const world = await session.send('Page.createIsolatedWorld', {
    frameId: frameTree.frame.id,
    worldName: 'Apple events',
  })
  const { result } = await session.send('Runtime.evaluate', {
    expression,
    contextId: world.executionContextId,
  })
  return result.value ?? 'missing value'
}
