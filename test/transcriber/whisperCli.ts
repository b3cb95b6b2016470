import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { parseArgs } from 'node:util'
import type { Script } from './index.ts'

/**
 * Stands in for `whisper-cli`. It understands the text that `speech` has written into a sound, and refuses what the
 * real program refuses.
 */
const { values } = parseArgs({
  options: {
    model: { type: 'string', short: 'm', default: '' },
    file: { type: 'string', short: 'f', default: '' },
    language: { type: 'string', short: 'l' },
    'no-timestamps': { type: 'boolean' },
    'no-prints': { type: 'boolean' },
  },
})

const fail = (status: number, reason: string): never => {
  console.error(`error: ${reason}`)
  process.exit(status)
}

if (!existsSync(values.file)) fail(2, `input file not found '${values.file}'`)
if (!existsSync(values.model)) fail(3, 'failed to initialize whisper context')

const scriptPath = process.env.TRANSCRIBER_SCRIPT ?? ''
const read = (): Script => JSON.parse(readFileSync(scriptPath, 'utf8'))
await new Promise(resolve => setTimeout(resolve, read().takesMs))
// Read again, since the test can have changed it meanwhile.
const { said = [], takesMs, dies, status = 0 } = read()
if (dies) {
  writeFileSync(scriptPath, JSON.stringify({ ...read(), dies: false }))
  process.kill(process.pid, 'SIGKILL')
}
if (status) fail(status, 'failed to process audio')

const wav = readFileSync(values.file)
// The real program prints this error, but ends with status 0.
if (wav.toString('latin1', 0, 4) !== 'RIFF') fail(0, `failed to read audio file '${values.file}'`)
if (wav.readUInt32LE(24) !== 16_000) fail(0, `WAV file '${values.file}' must be 16 kHz`)
if (wav.length - 44 < 32_000) process.exit()

const [next = '', ...rest] = said
const written = [...wav.toString('utf8').matchAll(/«(.*?)»/g)].map(([, text]) => text).join(' ')
if (!written) writeFileSync(scriptPath, JSON.stringify({ takesMs, said: rest }))
console.log(`\n${written || next}`)
