import { join } from 'node:path'
import { type Browser, startBrowser } from './browser/start.ts'
import { holdFolder } from './instance.ts'
import { expectedUserData, getPath } from './paths.ts'
import { preparePage } from './window/page.ts'
import { followTargets } from './window/targets.ts'
import { folderFault } from './writable.ts'

let early: { userData: string; browser: Promise<Browser> } | undefined
let settled: Promise<Browser> | undefined

function start(userData: string): Promise<Browser> {
  const browser = startBrowser(join(userData, 'browser'))
  browser.then(preparePage, () => {})
  return browser
}

/**
 * Starts the browser while the application's own code is still loading, with the folder that it will most likely use.
 */
export function warmUp(): void {
  const userData = expectedUserData()
  try {
    if (holdFolder(userData)) early = { userData, browser: start(userData) }
  } catch (error) {
    const reason = (error as Error).message
    console.error(folderFault(userData) ?? `The folder ${userData} can't be used: ${reason}.`)
    process.exit(1)
  }
}

/**
 * The browser with the folder that the application has chosen. If the early one has another, it is started anew.
 */
export function openBrowser(): Promise<Browser> {
  settled ??= settle()
  return settled
}

async function settle(): Promise<Browser> {
  const userData = getPath('userData')
  if (early?.userData === userData) return early.browser
  await end(early?.browser)
  if (!holdFolder(userData)) throw new Error('The application is already running.')
  return start(userData)
}

/** Ends the browser. Resolves when its profile is complete, and free for another one. */
export const closeBrowser = (): Promise<void> => end(settled ?? early?.browser)

const idleMs = 10_000
let second: Promise<Browser> | undefined
let users = 0
let idle: NodeJS.Timeout | undefined

/** A second browser, for pages that nobody should notice. It ends some time after its last user has left it. */
export function enterSecondBrowser(): Promise<Browser> {
  users++
  clearTimeout(idle)
  second ??= startSecond()
  return second
}

function startSecond(): Promise<Browser> {
  const started = startBrowser(join(getPath('userData'), 'second-browser'), true)
  const forget = () => {
    if (second === started) second = undefined
  }
  started.then(({ browser, process: child }) => {
    followTargets(browser)
    child.once('exit', forget)
  }, forget)
  return started
}

export function leaveSecondBrowser(): void {
  users--
  if (users > 0) return
  idle = setTimeout(() => {
    void end(second)
    second = undefined
  }, idleMs).unref()
}

async function end(browser: Promise<Browser> | undefined): Promise<void> {
  const running = await browser?.catch(() => undefined)
  if (!running || running.process.exitCode !== null) return
  const ended = new Promise(resolve => running.process.once('exit', resolve))
  void running.browser.send('Browser.close')
  const late = setTimeout(() => running.process.kill('SIGKILL'), 3000)
  await ended
  clearTimeout(late)
}
