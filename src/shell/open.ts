/*
 * Opens addresses, files and folders outside of the application. If there is a person, the request
 * is just passed on with tell; otherwise a program that fits the platform is started through run.
 */
import { spawn } from 'node:child_process'
import { existsSync } from 'node:fs'
import { dirname, resolve } from 'node:path'
import type { Shell } from 'electron'
import { platform } from './host.ts'
import { hasPerson, tell } from './person.ts'

const LONGEST_ON_WINDOWS = 2081

export const shell: Pick<Shell, 'openExternal' | 'openPath' | 'showItemInFolder'> = {
  async openExternal(address) {
    const url = new URL(address).href
    // The normalized address is measured, which can be longer than the given one: a space in its
    // path counts as the three characters %20.
    if (process.platform === 'win32' && url.length > LONGEST_ON_WINDOWS) throw new Error('Failed to open URL')
    if (hasPerson()) tell('shell.openExternal', { url })
    else await open(url)
  },
  async openPath(path) {
    const absolute = resolve(path)
    if (!existsSync(absolute)) return 'Failed to open path'
    if (hasPerson()) {
      tell('shell.openPath', { path: absolute })
      return ''
    }
    // Failures become the returned text instead of a rejection, and an empty text means success.
    return open(absolute).then(
      () => '',
      error => error.message,
    )
  },
  showItemInFolder(path) {
    const absolute = resolve(path)
    if (hasPerson()) tell('shell.showItemInFolder', { path: absolute })
    else showInFolder(absolute).catch(error => console.error(error.message))
  },
}

function open(target: string): Promise<void> {
  if (platform === 'darwin') return run('open', target)
  if (platform === 'win32') return run('rundll32', 'url.dll,FileProtocolHandler', target)
  return run('xdg-open', target)
}

function showInFolder(path: string): Promise<void> {
  if (platform === 'darwin') return run('open', '-R', path)
  if (platform === 'win32') return run('explorer', `/select,${path}`)
  // Nothing is selected here, just the surrounding folder is opened: /data/a.txt leads to /data.
  return run('xdg-open', dirname(path))
}

function run(program: string, ...args: string[]): Promise<void> {
  return new Promise((resolve, reject) => {
    const child = spawn(program, args, { detached: true, stdio: 'ignore' })
    child.once('error', () =>
      reject(new Error(`${program} is needed to open this, and could not be started.`)),
    )
    // Success means that the program has started. Its exit status isn't looked at, and unref lets
    // this process end before it.
    child.once('spawn', () => {
      child.unref()
      resolve()
    })
  })
}
