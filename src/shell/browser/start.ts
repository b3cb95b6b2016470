import { type ChildProcess, spawn } from 'node:child_process'
import { statfsSync } from 'node:fs'
import type { Readable, Writable } from 'node:stream'
import { platform, switches } from '../host.ts'
import { folderFault } from '../writable.ts'
import { type Connection, connect } from './connection.ts'
import { findBrowser } from './find.ts'
import { freeProfile, prepareProfile } from './profile.ts'

export interface Browser extends Connection {
  readonly process: ChildProcess
  readonly program: string
  readonly profile: string
}

/** What the browser calls itself before servers. Some refuse one that says that it has no display. */
export let userAgent = ''

export const headless =
  process.env.DUVEVOV_HEADLESS === '1' ||
  (platform === 'linux' && !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY)

/**
 * The windows' pages come from this process, and those of the web through its proxy. Whatever else the browser would ask for
 * goes to its maker, so it finds no server by a name, and
 * doesn't ask the system's proxy for one.
 */
const withoutNames = ['--host-resolver-rules=MAP * ~NOTFOUND , EXCLUDE 127.0.0.1', '--no-proxy-server']

const quiet = [
  '--no-first-run',
  '--no-default-browser-check',
  '--no-service-autorun',
  '--autoplay-policy=no-user-gesture-required',
  '--disable-background-networking',
  '--disable-background-timer-throttling',
  '--disable-backgrounding-occluded-windows',
  '--disable-breakpad',
  '--disable-client-side-phishing-detection',
  '--disable-component-extensions-with-background-pages',
  '--disable-component-update',
  '--disable-default-apps',
  '--disable-domain-reliability',
  '--disable-extensions',
  '--disable-hang-monitor',
  '--disable-infobars',
  '--disable-prompt-on-repost',
  '--disable-quic',
  '--disable-renderer-backgrounding',
  '--disable-session-crashed-bubble',
  '--disable-sync',
  ...withoutNames,
  '--metrics-recording-only',
  '--password-store=basic',
  '--use-mock-keychain',
]

/** Pages of ours open windows without a press. One of somebody else's would send a request before its window is refused. */
const opensWindows = '--disable-popup-blocking'

/** What a browser does beside showing pages. The first two start two more processes with every window. */
const unused = [
  'WebUIOmniboxPopup',
  'WebUIOmniboxAimPopup',
  'PreloadTopChromeWebUI',
  'BackForwardCache',
  'DialMediaRouteProvider',
  'GlobalMediaControls',
  'MediaRouter',
  'OptimizationHints',
  'Translate',
]

/** A browser that nobody sees or hears, and that reaches nothing past its pages' proxies. */
const unnoticed = [
  '--headless=new',
  '--mute-audio',
  '--remote-debugging-port=',
  '--webrtc-ip-handling-policy=disable_non_proxied_udp',
]

/** Starts a browser with no window and no open port; it ends by itself when this process does. */
export async function startBrowser(profile: string, isUnnoticed = false): Promise<Browser> {
  const program = findBrowser()
  try {
    prepareProfile(profile)
  } catch (error) {
    throw new Error(folderFault(profile) ?? (error as Error).message)
  }
  await freeProfile(profile)
  const child = spawn(
    program,
    [
      ...browserArguments(profile),
      ...(isUnnoticed ? unnoticed : [opensWindows]),
      '--no-startup-window',
      '--remote-debugging-pipe',
    ],
    {
      stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
      env: browserEnvironment(),
      // Ctrl+C in a terminal is for the application, which then closes its windows in order.
      detached: platform !== 'win32',
    },
  )
  const failed = new Promise<never>((_resolve, reject) => {
    child.once('error', error =>
      reject(new Error(`The browser ${program} could not be started: ${error.message}`)),
    )
    child.once('exit', code =>
      reject(
        new Error(
          folderFault(profile) ??
            `The browser ${program} ended at once, with status ${code}. Start it by itself to see why, ` +
              'or name another Chromium browser in DUVEVOV_BROWSER.',
        ),
      ),
    )
  })
  const connection = connect(child.stdio[3] as Writable, child.stdio[4] as Readable)
  // A browser that ends at once closes its pipe first, which says less than its status.
  const answered = connection.browser.send('Browser.getVersion').catch(() => failed)
  const version = await Promise.race([answered, failed])
  userAgent = version.userAgent.replace('HeadlessChrome', 'Chrome')
  return { ...connection, process: child, program, profile }
}

/** In the locale C, a browser whose profile lies in /home/jürgen takes no input. */
export function browserEnvironment({ LC_ALL, LC_CTYPE, LANG } = process.env): NodeJS.ProcessEnv {
  const isPlain = /^(?:C|POSIX)?$/.test(LC_ALL || LC_CTYPE || LANG || '')
  return platform === 'linux' && isPlain ? { ...process.env, LC_ALL: 'C.UTF-8' } : process.env
}

export function browserArguments(profile: string): string[] {
  const asked = [...switches]
    .filter(([name]) => name !== 'user-data-dir')
    .map(([name, value]) => (value ? `--${name}=${value}` : `--${name}`))
  return [
    ...quiet,
    `--disable-features=${unused.join()}`,
    `--user-data-dir=${profile}`,
    ...(headless ? ['--headless=new'] : []),
    ...(process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []),
    ...(isSharedMemorySmall() ? ['--disable-dev-shm-usage'] : []),
    ...asked,
  ]
}

function isSharedMemorySmall(): boolean {
  if (platform !== 'linux') return false
  try {
    const { bavail, bsize } = statfsSync('/dev/shm')
    return bavail * bsize < 2 ** 32
  } catch {
    return true
  }
}
