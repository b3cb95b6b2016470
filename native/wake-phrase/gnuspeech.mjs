// Speaks texts: node gnuspeech.mjs PACKAGES VOICE TEXT PATH TEXT PATH …
import { writeFile } from 'node:fs/promises'
import { pathToFileURL } from 'node:url'

const [packages, voice, ...texts] = process.argv.slice(2)
const main = `${packages}/@echogarden/gnuspeech-wasm/dist/exports/GnuSpeech.js`
const { synthesize } = await import(pathToFileURL(main).href)
for (let at = 0; at < texts.length; at += 2) {
  const { audioData } = await synthesize(texts[at], { voice, controlRate: 250, tempo: 1 })
  await writeFile(texts[at + 1], audioData)
}
