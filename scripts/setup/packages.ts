import { createHash } from 'node:crypto'
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { run } from './command.ts'

/**
 * The file that says for which lock file the packages were installed. npm empties the folder first, so the file only
 * exists when all are there.
 */
const STAMP = 'node_modules/.installed-from'

/** Exists once the application was built with the packages. npm removes it together with them. */
const PROVEN = 'node_modules/.built-with'

const NOT_INSTALLED = `The packages could not be installed: npm says why above. If it has reached nothing, check the connection, and
where only a proxy leads out, name it in HTTPS_PROXY. Then try again.`

/** Installs the packages of the lock file, if they aren't installed already. */
export async function installPackages(): Promise<void> {
  const wanted = createHash('sha256').update(readFileSync('package-lock.json')).digest('hex')
  if (existsSync(STAMP) && readFileSync(STAMP, 'utf8') === wanted) return
  refuseFolder()
  console.log('Installing packages …')
  const npm = process.env.npm_execpath
  const ci = ['ci', '--include=dev', '--prefer-offline', '--loglevel=error']
  // In a folder called “A & B”, their scripts fail there, and an optional package is left out. None needs its script.
  if (process.platform === 'win32') ci.push('--ignore-scripts')
  const status = npm
    ? await run(process.execPath, [npm, ...ci])
    : await run('npm', ci, { shell: process.platform === 'win32' })
  if (status !== 0) throw new Error(NOT_INSTALLED)
  writeFileSync(STAMP, wanted)
}

/** Stops in a folder in which nothing can be built: its path is read as an address, in which # and ? end the path. */
export function refuseFolder(): void {
  const folder = process.cwd()
  if (!/[#?]/.test(folder)) return
  throw new Error(
    `DuvevOV can't be built in ${folder}, because of the "#" or "?" there. Rename the folder, then try again.`,
  )
}

/**
 * Does what needs all packages. If that fails before the application was ever built with them, the next command installs
 * them anew: npm leaves out one that only some systems need if its download fails, and says nothing.
 */
export async function withPackages(work: () => Promise<void>): Promise<void> {
  try {
    await work()
  } catch (error) {
    if (existsSync(PROVEN)) throw error
    rmSync(STAMP, { force: true })
    const message =
      'Perhaps a package could not be downloaded. Try again: all of them are then installed anew.'
    throw new Error(`${(error as Error).message}\n${message}`)
  }
}

/** Remembers that no package is missing. */
export function trustPackages(): void {
  writeFileSync(PROVEN, '')
}
