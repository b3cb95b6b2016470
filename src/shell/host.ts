import { existsSync, readFileSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'

/** The system that this really runs on, whatever the application is told. */
export const platform = process.platform

/** The folder that holds the application's package.json. */
export const appPath = findAppPath(dirname(resolve(process.argv[1] ?? '.')))

export const manifest: { name?: string; productName?: string; version?: string } = existsSync(
  join(appPath, 'package.json'),
)
  ? JSON.parse(readFileSync(join(appPath, 'package.json'), 'utf8'))
  : {}

/** What was asked for on the command line, as `--name` or `--name=value`. */
export const switches = new Map(
  [...process.execArgv.filter(arg => !arg.startsWith('--import')), ...process.argv.slice(2)]
    .filter(arg => arg.startsWith('--') && arg.length > 2)
    .map(arg => {
      const [name = '', ...value] = arg.slice(2).split('=')
      return [name, value.join('=')]
    }),
)

/** The folder that holds a package.json, from here upwards. */
export function findAppPath(folder: string): string {
  if (existsSync(join(folder, 'package.json'))) return folder
  const parent = dirname(folder)
  return parent === folder ? process.cwd() : findAppPath(parent)
}
