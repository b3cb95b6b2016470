import { runQuietly } from './command.ts'

const tsc = (name: string) => ['node_modules/typescript/bin/tsc', '-p', `tsconfig.${name}.json`]

/** The checks that can be made without running the application. */
const CHECKS: readonly (readonly [title: string, args: readonly string[]])[] = [
  ['Types of the main process', tsc('main')],
  ['Types of the pages', tsc('pages')],
  ['Types of the tests', tsc('test')],
  ['Imports', ['scripts/check-imports.ts']],
  ['Style', ['node_modules/@biomejs/biome/bin/biome', 'check', '--error-on-warnings']],
]

/** Runs all checks at the same time, and reports them in their order. */
export async function checks(): Promise<boolean> {
  // Loaded only here: on a new clone, the compiler that this needs has only just been installed.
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
