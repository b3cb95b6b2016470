import { createRequire } from 'node:module'
import { dirname, resolve } from 'node:path'
import { pathToFileURL } from 'node:url'
import { findAppPath } from '../../src/shell/host.ts'

export interface Command {
  readonly program: string
  readonly args: readonly string[]
}

const MAIN = 'out/main/index.js'

/** Asks for Electron also where the project's own shell is usual, and for the tests. */
export const isElectronWanted = process.env.DUVEVOV_DESKTOP === 'electron'

/** How the built application, or another one, is started on the project's own shell, in a Chromium browser. */
export function onOwnShell(main = MAIN): Command {
  const shell = pathToFileURL(resolve('src/shell/register.ts')).href
  return { program: process.execPath, args: ['--import', shell, resolve(main)] }
}

/** The `electron` package answers the path of its program, which it downloads on first use. */
export function inElectron(main = MAIN): Command {
  const program: string = createRequire(import.meta.url)('electron')
  return { program, args: [findAppPath(dirname(resolve(main)))] }
}
