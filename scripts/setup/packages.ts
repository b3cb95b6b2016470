import { existsSync, readFileSync } from 'node:fs'
import { run } from './command.ts'

interface Locked {
  readonly version?: string
  readonly optional?: boolean
}

/** Installs the packages of the lock file, unless they are all there. */
export async function installPackages(): Promise<void> {
  if (isInstalled()) return
  console.log('Installing packages …')
  const npm = process.env.npm_execpath
  const ci = ['ci', '--include=dev', '--prefer-offline', '--loglevel=error']
  const status = npm
    ? await run(process.execPath, [npm, ...ci])
    : await run('npm', ci, { shell: process.platform === 'win32' })
  if (status !== 0) throw new Error('The packages could not be installed: npm says why above.')
}

/** npm keeps its own list of what it put into node_modules, and writes it last. */
function isInstalled(): boolean {
  const present = 'node_modules/.package-lock.json'
  if (!existsSync(present)) return false
  const installed = readPackages(present)
  return Object.entries(readPackages('package-lock.json')).every(
    ([path, { version, optional }]) =>
      path === '' || installed[path]?.version === version || (optional && !installed[path]),
  )
}

const readPackages = (file: string): Record<string, Locked> => JSON.parse(readFileSync(file, 'utf8')).packages
