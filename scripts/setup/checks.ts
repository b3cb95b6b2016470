import { runQuietly } from './command.ts'

const tsc = (name: string) => ['node_modules/typescript/bin/tsc', '-p', `tsconfig.${name}.json`]

/** What can be said about the source without running it. */
const CHECKS: readonly (readonly [title: string, args: readonly string[]])[] = [
  ['Types of the main process', tsc('main')],
  ['Types of the pages', tsc('pages')],
  ['Types of the tests', tsc('test')],
  ['Imports', ['scripts/check-imports.ts']],
  ['Style', ['node_modules/@biomejs/biome/bin/biome', 'check', '--error-on-warnings']],
]

/** Runs all of them side by side and reports them in order. */
export async function checks(): Promise<boolean> {
  // Loaded now and not above: on a new clone the compiler it asks has only just been installed.
  const { describeContract } = await import('./contract.ts')
  describeContract()
  const running = CHECKS.map(([title, args]) => ({ title, result: runQuietly(process.execPath, args) }))
  let passed = true
  for (const { title, result } of running) {
    const { status, output } = await result
    console.log(status === 0 ? `✓ ${title}` : `✗ ${title}\n${output}`)
    passed &&= status === 0
  }
  return passed
}
