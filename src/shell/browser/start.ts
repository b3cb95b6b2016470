import { type ChildProcess, spawn } from 'node:child_process'
import { statfsSync } from 'node:fs'
import type { Readable, Writable } from 'node:stream'
import { platform, switches } from '../host.ts'
import { getName } from '../paths.ts'
import { folderFault } from '../writable.ts'
import { type Connection, connect } from './connection.ts'
import { findBrowser } from './find.ts'
import { freeProfile, prepareProfile } from './profile.ts'

export interface Browser extends Connection {
  readonly process: ChildProcess
  readonly program: string
  readonly profile: string
}

/** How the browser identifies itself. It doesn't say that it has no display, since some servers refuse that. */
export let userAgent = ''

export const headless =
  process.env.DUVEVOV_HEADLESS === '1' ||
  (platform === 'linux' && !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY)

/**
 * Keeps the browser from finding any server by name. The windows' pages come from this process, and those of the web
 * through its proxy, so all else would be the browser's own requests to its maker.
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

/**
 * The application's pages may open windows without a click. A page from elsewhere would send a request before its
 * window is refused.
 */
const opensWindows = '--disable-popup-blocking'

/**
 * On Wayland, no program can place its windows or bring back a minimised one, so X11 is used wherever it is there. Every
 * window first opens in this size then, since some desktops keep one that is higher than the screen at that height.
 * Without a class of its own, it would count as one of the browser's.
 */
const onDisplay =
  platform === 'linux' && process.env.DISPLAY
    ? ['--ozone-platform=x11', '--window-size=560,400', `--class=${getName()}`]
    : []

/** Features of a browser that aren't needed. The first two would start two more processes with every window. */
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

/** Options for a browser that nobody sees or hears. It has no connections except through the proxies of its pages. */
const unnoticed = [
  '--headless=new',
  '--mute-audio',
  '--remote-debugging-port=',
  '--webrtc-ip-handling-policy=disable_non_proxied_udp',
]

/** Starts a browser without a window and without an open port. It ends by itself when this process does. */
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
      // Ctrl+C in a terminal should only reach the application, which then closes its windows properly.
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
  // A browser that ends at once closes its pipe first. Its exit status says more, so that is waited for.
  const answered = connection.browser.send('Browser.getVersion').catch(() => failed)
  const version = await Promise.race([answered, failed])
  userAgent = version.userAgent.replace('HeadlessChrome', 'Chrome')
  return { ...connection, process: child, program, profile }
}

/**
 * The environment for the browser. In the plain locale C, it accepts no input if its profile lies in a folder such as
 * /home/jürgen.
 */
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
    ...(headless ? ['--headless=new'] : onDisplay),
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
