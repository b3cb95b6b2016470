import { resolve } from 'node:path'
import { pathToFileURL } from 'node:url'

export interface Command {
  readonly program: string
  readonly args: readonly string[]
}

const MAIN = 'out/main/index.js'

/** How the built application is started on the project's own shell, in a Chromium browser. */
export function onOwnShell(main = MAIN): Command {
  const shell = pathToFileURL(resolve('src/shell/register.ts')).href
  return { program: process.execPath, args: ['--import', shell, resolve(main)] }
}
