import { globSync } from 'node:fs'
import { resolve } from 'node:path'
import { pathToFileURL } from 'node:url'
import type { Figure } from '../test/bench/figure.ts'
import { provideBrowser } from './setup/browser.ts'
import { buildIfChanged } from './setup/build.ts'
import { orExplain } from './setup/command.ts'
import { installPackages } from './setup/packages.ts'

await orExplain(async () => {
  await installPackages()
  await provideBrowser()
  await buildIfChanged()
  const over = await compare()
  if (over > 0) throw new Error(`${over} over the limit`)
})

/** Measures everything and prints a line for each figure. Answers how many are over their limit. */
async function compare(): Promise<number> {
  const { measure } = await import('../test/bench/figure.ts')
  let over = 0
  for (const file of globSync('test/bench/figures/*.ts').toSorted()) {
    const { default: figure }: { default: Figure } = await import(pathToFileURL(resolve(file)).href)
    if (figure.on && figure.on !== process.platform) continue
    const { ours, bare, ratio } = await measure(figure)
    const isOver = ratio > figure.limit
    if (isOver) over++
    const times = `${ours.toFixed(2)} ms to ${bare.toFixed(2)} ms`
    console.log(
      `${isOver ? 'OVER' : 'ok  '} ${ratio.toFixed(2)} (at most ${figure.limit}) ${figure.name}: ${times}`,
    )
  }
  return over
}
