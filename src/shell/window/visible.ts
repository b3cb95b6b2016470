import { spawn } from 'node:child_process'
import { type Browser, browserArguments, browserEnvironment } from '../browser/start.ts'
import { blankAddress } from '../pages.ts'
import { whenOpened } from './targets.ts'

let last = 0

/**
 * Opens a window without tabs on the screen. A browser does that only if it is started a second time. The second one
 * then passes the request on to the first, and ends.
 */
export async function openVisible(browser: Browser, color: string): Promise<string> {
  const address = blankAddress(++last, color)
  const opened = whenOpened(address)
  const args = [...browserArguments(browser.profile), `--app=${address}`]
  spawn(browser.program, args, { stdio: 'ignore', env: browserEnvironment() }).on('error', error =>
    console.error(error.message),
  )
  return opened
}
