import { globSync } from 'node:fs'
import { provideBrowser } from './setup/browser.ts'
import { buildIfChanged } from './setup/build.ts'
import { orExplain, run } from './setup/command.ts'
import { installPackages } from './setup/packages.ts'

await orExplain(async () => {
  await installPackages()
  await provideBrowser()
  await buildIfChanged()
  const over = await compare()
  if (over > 0) throw new Error(`${over} over the limit`)
})

/** Measures everything, each figure in a process of its own. Answers how many are over their limit. */
async function compare(): Promise<number> {
  let over = 0
  for (const file of globSync('test/bench/figures/*.ts').toSorted()) {
    if ((await run(process.execPath, ['test/bench/measureOne.ts', file])) > 0) over++
  }
  return over
}
