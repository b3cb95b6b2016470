import { createHash } from 'node:crypto'
import { globSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { run, runQuietly } from './command.ts'
import { refuseFolder, trustPackages, withPackages } from './packages.ts'

const SOURCES = ['src/**', 'resources/**', 'electron.vite.config.ts', 'package.json', 'package-lock.json']
/** Files that don't count as sources of the build: tests, and what is generated from other sources. */
const OTHERS = ['**/*.test.*', '**/*.generated.*']
const STAMP = 'out/.built-from'

/** Builds the application into out/. If nothing has changed since the last build, that is kept. */
export async function buildIfChanged(): Promise<void> {
  if (!isBuilt()) await build()
}

export const isBuilt = (): boolean => fingerprint() === readStamp()

export async function build(): Promise<void> {
  const sources = fingerprint()
  refuseFolder()
  console.log('Building …')
  const cli = 'node_modules/electron-vite/bin/electron-vite.js'
  await withPackages(async () => {
    const status = await run(process.execPath, [cli, 'build', '--logLevel', 'warn'])
    if (status !== 0) throw new Error('The application could not be built: the reason stands above.')
  })
  // Only the checks need this one: without it, they would fail for ever.
  const { status } = await runQuietly(process.execPath, [
    'node_modules/@biomejs/biome/bin/biome',
    '--version',
  ])
  if (status === 0) trustPackages()
  writeFileSync(STAMP, sources)
}

/** A hash of the names, sizes and times of all files that go into the build. */
function fingerprint(): string {
  const hash = createHash('sha256')
  for (const path of globSync(SOURCES, { exclude: OTHERS }).toSorted()) {
    const file = statSync(path)
    if (file.isFile()) hash.update(`${path} ${file.size} ${file.mtimeMs}\n`)
  }
  return hash.digest('hex')
}

function readStamp(): string | undefined {
  try {
    return readFileSync(STAMP, 'utf8')
  } catch {
    return undefined
  }
}
