import { existsSync, readFileSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'

/** The system that this process really runs on, even if the application is told another one. */
export const platform = process.platform

/** The folder with the application's package.json. */
export const appPath = findAppPath(dirname(resolve(process.argv[1] ?? '.')))

export const manifest: { name?: string; productName?: string; version?: string } = existsSync(
  join(appPath, 'package.json'),
)
  ? JSON.parse(readFileSync(join(appPath, 'package.json'), 'utf8'))
  : {}

/** The options of the command line, in the form `--name` or `--name=value`. */
export const switches = new Map(
  [...process.execArgv.filter(arg => !arg.startsWith('--import')), ...process.argv.slice(2)]
    .filter(arg => arg.startsWith('--') && arg.length > 2)
    .map(arg => {
      const [name = '', ...value] = arg.slice(2).split('=')
      return [name, value.join('=')]
    }),
)

/** The nearest folder with a package.json, beginning with this one and going up. */
export function findAppPath(folder: string): string {
  if (existsSync(join(folder, 'package.json'))) return folder
  const parent = dirname(folder)
  return parent === folder ? process.cwd() : findAppPath(parent)
}
