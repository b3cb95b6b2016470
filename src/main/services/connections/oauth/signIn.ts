import { createHash, randomBytes } from 'node:crypto'
import { shell } from 'electron'
import { ExplainedError } from '../../../frame/errors/index.ts'
import { listenForBrowser } from './loopback.ts'
import { connectedPage, failedPage } from './resultPage.ts'
import { refusalInWords } from './tokens.ts'

export interface BrowserSignIn<Result> {
  /** The address on this computer to which the browser comes back. Only one sign-in can wait there. */
  readonly redirectUri: string
  /** The page on which the user consents, with parameters beyond those of every sign-in. */
  readonly authorizationEndpoint: string
  readonly parameters: Readonly<Record<string, string>>
  /** Exchanges the code for the result. The browser waits for that, and then shows how it went. */
  readonly exchange: (code: string, verifier: string) => Promise<Result>
  /** For the page after a successful sign-in: its heading, and who has signed in. */
  readonly connected: (result: Result) => { readonly heading: string; readonly account?: string }
  /** The beginnings of two error messages: if the page refuses, and if the browser can't be waited for. */
  readonly refused: string
  readonly unheard: string
  readonly timedOut: string
}

interface Waiting {
  readonly end: AbortController
  readonly over: Promise<unknown>
}

const LIMIT_MS = 300_000
/** Windows opens no longer addresses. Some servers ask for a hundred permissions. */
const LONGEST_ON_WINDOWS = 2081

const waiting = new Map<string, Waiting>()

/**
 * Has the user sign in on a page in their own browser, which comes back to this computer with a code. An earlier
 * sign-in that still waits is ended: many vendors show an error only on their own page, and never come back.
 */
export async function signInWithBrowser<Result>(signIn: BrowserSignIn<Result>): Promise<Result> {
  const { redirectUri } = signIn
  const earlier = waiting.get(redirectUri)
  earlier?.end.abort(new ExplainedError('Another sign-in took the place of this one.'))
  const end = new AbortController()
  const result = withinLimit(signIn, end, earlier?.over)
  waiting.set(redirectUri, { end, over: result.catch(() => {}) })
  try {
    return await result
  } finally {
    if (waiting.get(redirectUri)?.end === end) waiting.delete(redirectUri)
  }
}

/** Ends every sign-in that waits for the browser. */
export function cancelSignIns(): void {
  for (const { end } of waiting.values()) end.abort(new ExplainedError('The sign-in was cancelled.'))
}

async function withinLimit<Result>(
  signIn: BrowserSignIn<Result>,
  end: AbortController,
  portFree: Promise<unknown> | undefined,
): Promise<Result> {
  const timer = setTimeout(() => end.abort(new ExplainedError(signIn.timedOut)), LIMIT_MS)
  try {
    await portFree
    return await throughBrowser(signIn, end.signal)
  } finally {
    clearTimeout(timer)
  }
}

async function throughBrowser<Result>(signIn: BrowserSignIn<Result>, ended: AbortSignal): Promise<Result> {
  const verifier = randomBytes(32).toString('base64url')
  const state = randomBytes(16).toString('hex')
  const consent = consentPage(signIn, verifier, state)
  const browser = await listenForBrowser(signIn.redirectUri, signIn.unheard)
  try {
    ended.throwIfAborted()
    const entrance = new URL(`/${state}`, signIn.redirectUri)
    const isTooLong = process.platform === 'win32' && consent.length > LONGEST_ON_WINDOWS
    const [answer] = await Promise.all([
      browser.callback(state, ended, entrance, consent),
      openInBrowser(isTooLong ? entrance.href : consent),
    ])
    const result = await signIn.exchange(codeIn(answer, signIn.refused), verifier)
    ended.throwIfAborted()
    const { heading, account } = signIn.connected(result)
    browser.show(connectedPage(heading, account))
    return result
  } catch (error) {
    browser.show(
      failedPage(error instanceof ExplainedError ? error.sentence : 'DuvevOV says what went wrong.'),
    )
    throw error
  } finally {
    browser.close()
  }
}

function consentPage<Result>(signIn: BrowserSignIn<Result>, verifier: string, state: string): string {
  const page = URL.parse(signIn.authorizationEndpoint)
  // An address of any other kind could start a program.
  if (!page || !['http:', 'https:'].includes(page.protocol)) {
    throw new ExplainedError('The service names a sign-in page that no browser can open. Ask its provider.')
  }
  const fields = {
    ...signIn.parameters,
    response_type: 'code',
    redirect_uri: signIn.redirectUri,
    state,
    code_challenge: createHash('sha256').update(verifier).digest('base64url'),
    code_challenge_method: 'S256',
  }
  for (const [name, value] of Object.entries(fields)) page.searchParams.set(name, value)
  return page.href
}

async function openInBrowser(address: string): Promise<void> {
  try {
    await shell.openExternal(address)
  } catch (cause) {
    const sentence = 'Your browser could not be opened. Choose a default browser in the system’s settings.'
    throw new ExplainedError(sentence, sentence, { cause })
  }
}

function codeIn(answer: URLSearchParams, refused: string): string {
  const error = answer.get('error')
  if (error) {
    const reason = refusalInWords({ error, error_description: answer.get('error_description') })
    throw new ExplainedError(`${refused}${reason}`)
  }
  const code = answer.get('code')
  if (!code) throw new ExplainedError(`${refused}Missing code or state mismatch. Try again.`)
  return code
}
