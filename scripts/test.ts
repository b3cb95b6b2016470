/*
 * Prepares what the tests need, then runs Vitest and exits with its status. Arguments are passed
 * on to Vitest as they are. Without any, the run is whole, and the checks have to pass before the
 * build and the tests.
 */
import { existsSync, readFileSync, rmSync } from 'node:fs'
import { provideBrowser, provideDisplay } from './setup/browser.ts'
import { buildIfChanged } from './setup/build.ts'
import { checks } from './setup/checks.ts'
import { orExplain, run } from './setup/command.ts'
import { installPackages, withPackages } from './setup/packages.ts'

const RESULTS = 'out/test-results.json'

await orExplain(async () => {
  const chosen = process.argv.slice(2)
  const isWhole = chosen.length === 0
  // Packages and browser are fetched side by side, but the display waits for the browser.
  await Promise.all([installPackages(), provideBrowser().then(() => provideDisplay(isWhole))])
  // If the checks fail before the application was ever built with these packages, withPackages has
  // them installed anew next time.
  if (isWhole) await withPackages(passChecks)
  await buildIfChanged()
  process.exitCode = await runTests(chosen)
})

async function passChecks(): Promise<void> {
  if (!(await checks())) throw new Error('No test was run: the check above has to pass first.')
}

async function runTests(chosen: readonly string[]): Promise<number> {
  // Results of an earlier run would otherwise pass for those of this one, if Vitest ends before it
  // writes any.
  rmSync(RESULTS, { force: true })
  const reporters = ['--reporter=default', '--reporter=json', `--outputFile.json=${RESULTS}`]
  const status = await run(process.execPath, [
    'node_modules/vitest/vitest.mjs',
    'run',
    ...reporters,
    ...chosen,
  ])
  if (!existsSync(RESULTS)) throw new Error('The tests did not come to their end: the reason stands above.')
  const { passed, failed } = count(JSON.parse(readFileSync(RESULTS, 'utf8')))
  // Vitest can also fail without a failed test, such as by an unhandled error. “0 failed” alone
  // would then hide why the status isn’t 0.
  const isBeside = status !== 0 && failed === 0
  console.log(
    `${passed} passed, ${failed} failed${isBeside ? ', but errors came beside the tests: see above' : ''}`,
  )
  return status
}

interface Results {
  readonly numPassedTests: number
  readonly numFailedTests: number
  readonly testResults: readonly { status: string; assertionResults: readonly { status: string }[] }[]
}

/** Counts passed and failed tests. A file that can't be loaded counts as one failure. */
function count({ numPassedTests, numFailedTests, testResults }: Results) {
  // A file without any assertion results also matches, as `every` is true for an empty list. Files
  // with a failed test are left out, since numFailedTests has those already: 2 failed tests and 1
  // broken file make 3.
  const broken = testResults.filter(
    file => file.status === 'failed' && file.assertionResults.every(({ status }) => status !== 'failed'),
  )
  return { passed: numPassedTests, failed: numFailedTests + broken.length }
}
