import { spawnSync } from 'node:child_process'
import { existsSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { dirname, resolve } from 'node:path'
import { pathToFileURL } from 'node:url'
import { findAppPath } from '../../src/shell/host.ts'

export interface Command {
  readonly program: string
  readonly args: readonly string[]
}

const MAIN = 'out/main/index.js'

// Some terminals set this variable, such as those of editors. Electron then opens no window.
delete process.env.ELECTRON_RUN_AS_NODE

/** Whether Electron was asked for. Otherwise, the project's own shell is used where that is usual, and for tests. */
export const isElectronWanted = process.env.DUVEVOV_DESKTOP === 'electron'

/** The command that starts the application, or another one, on the project's own shell, in a Chromium browser. */
export function onOwnShell(main = MAIN): Command {
  const shell = pathToFileURL(resolve('src/shell/register.ts')).href
  return { program: process.execPath, args: ['--import', shell, resolve(main)] }
}

/** The command that starts the application in Electron. The `electron` package exports the path of its program. */
export function inElectron(main = MAIN): Command {
  downloadElectron()
  const program: string = createRequire(import.meta.url)('electron')
  return { program, args: [findAppPath(dirname(resolve(main)))] }
}

// The installer names nothing that lies behind a failed request.
const NOT_DOWNLOADED = `Electron could not be downloaded: the reason stands above. If that is "fetch failed", this computer doesn't
reach github.com: check the connection, and where only a proxy leads out, name it in HTTPS_PROXY.`

/** The package writes this file last. Without it, the package unpacks Electron anew. */
const UNPACKED = 'node_modules/electron/path.txt'

/** Downloads Electron, if it is missing. The package would do that itself, but without the proxy that npm uses. */
function downloadElectron(): void {
  if (process.env.ELECTRON_OVERRIDE_DIST_PATH || existsSync(UNPACKED)) return
  console.log('Downloading Electron …')
  const { status } = spawnSync(process.execPath, ['node_modules/electron/install.js'], {
    stdio: 'inherit',
    env: { ...environment(), ELECTRON_GET_USE_PROXY: 'true' },
  })
  if (status !== 0) throw new Error(NOT_DOWNLOADED)
  if (process.platform === 'darwin') signElectron()
}

const BUNDLE = 'node_modules/electron/dist/Electron.app'

/** Signs Electron on macOS and gives it an id of its own. Otherwise, the system shows no notifications. */
function signElectron(): void {
  // Whoever ends the start half-way gets a whole Electron with the next one.
  const signing = `${UNPACKED}.signing`
  renameSync(UNPACKED, signing)
  const list = `${BUNDLE}/Contents/Info.plist`
  const original = readFileSync(list)
  const run = (program: string, ...args: string[]) =>
    spawnSync(program, args, { stdio: 'inherit' }).status === 0
  const isSigned =
    run('plutil', '-replace', 'CFBundleIdentifier', '-string', 'app.duvevov', list) &&
    run('codesign', '--force', '--deep', '--sign', '-', BUNDLE)
  if (!isSigned) {
    // The change is undone: a changed program without a new signature may not start.
    writeFileSync(list, original)
    console.log(
      'Electron could not be signed for this computer. Notifications appear in DuvevOV’s window instead.',
    )
  }
  renameSync(signing, UNPACKED)
}

/** The environment for programs that should reach the same addresses as npm, with its proxy and its certificates. */
export function environment({ env }: Pick<NodeJS.Process, 'env'> = process): NodeJS.ProcessEnv {
  const proxy = env.npm_config_https_proxy || env.npm_config_proxy
  return {
    ...env,
    ...(env.npm_config_cafile && { NODE_EXTRA_CA_CERTS: env.npm_config_cafile }),
    ...(proxy && { HTTPS_PROXY: proxy, https_proxy: proxy }),
    ...(env.npm_config_noproxy && { NO_PROXY: env.npm_config_noproxy, no_proxy: env.npm_config_noproxy }),
  }
}
