// Measures one figure and prints a line for it. The exit status says whether it is within its limit.
import { resolve } from 'node:path'
import { pathToFileURL } from 'node:url'
import { type Figure, measure } from './figure.ts'

/** A slow disk needs two minutes for the largest workspace alone. */
const LONGEST_MS = 300_000

const { default: figure }: { default: Figure } = await import(
  pathToFileURL(resolve(process.argv[2] ?? '')).href
)
if (figure.on && figure.on !== process.platform) process.exit()
const say = (isOver: boolean, what: string) => {
  console.log(`${isOver ? 'OVER' : 'ok  '} ${what}`)
  process.exit(isOver ? 1 : 0)
}
setTimeout(say, LONGEST_MS, true, `${figure.name}: it hadn’t ended after ${LONGEST_MS / 1000} seconds`)
const { ours, bare, ratio } = await measure(figure)
const times = `${ours.toFixed(2)} ms to ${bare.toFixed(2)} ms`
say(ratio > figure.limit, `${ratio.toFixed(2)} (at most ${figure.limit}) ${figure.name}: ${times}`)
