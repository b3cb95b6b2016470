import { globSync } from 'node:fs'
import { basename } from 'node:path'
import { provideBrowser } from './setup/browser.ts'
import { buildIfChanged } from './setup/build.ts'
import { orExplain, run } from './setup/command.ts'
import { installPackages } from './setup/packages.ts'

await orExplain(async () => {
  await installPackages()
  await provideBrowser()
  await buildIfChanged()
  const over = await compare(process.argv.slice(2))
  if (over > 0) throw new Error(`${over} over the limit`)
})

/**
 * Measures everything, or the figures whose files have one of these names in theirs, each in a process of its own. Answers how
 * many are over their limit.
 */
async function compare(names: readonly string[]): Promise<number> {
  const isWanted = (file: string) => names.length === 0 || names.some(name => basename(file).includes(name))
  const files = globSync('test/bench/figures/*.ts').filter(isWanted).toSorted()
  if (files.length === 0) throw new Error(`No file in test/bench/figures is called ${names.join(' or ')}.`)
  let over = 0
  for (const file of files) {
    if ((await run(process.execPath, ['test/bench/measureOne.ts', file])) > 0) over++
  }
  return over
}
