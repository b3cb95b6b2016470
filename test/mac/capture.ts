import { setTimeout as sleep } from 'node:timers/promises'
import { installCompanion } from '../companion.ts'

interface Asked {
  readonly id: number
  readonly cmd: 'start' | 'stop' | 'probe'
}

const FRAME_BYTES = 16_000
const SILENCE = Buffer.alloc(FRAME_BYTES)

const frame = (samples: Buffer) => Buffer.concat([Buffer.from(`AUD ${samples.length}\n`), samples])
const message = (fields: object) => `${JSON.stringify(fields)}\n`

/** Stands in for `tvk-audiotap`. The test says what is heard in the call. */
export async function installCapture(path: string) {
  let play: ((piece: string | Buffer) => void) | null = null
  let isDeaf = false
  const companion = await installCompanion<Asked>(path, ({ id, cmd }, answer) => {
    if (cmd === 'probe') answer(message({ permission: 'granted' }))
    if (cmd !== 'start') return
    answer(message({ id, ok: true }))
    play = answer
    isDeaf = false
  })
  // The real program also sends silence.
  const silence = setInterval(() => play?.(frame(SILENCE)), 500)

  return {
    ...companion,
    isCapturing: () => play !== null && !isDeaf,
    /** The display has gone: from here on, this capture has only silence, and no error. */
    goDeaf(): void {
      isDeaf = true
    },
    /** Somebody in the call says this. The sound contains the text, which the transcriber's stand-in reads. */
    begin(text: string): void {
      if (isDeaf) return
      const samples = Buffer.from(SILENCE)
      samples.write(`«${text}»`)
      play?.(message({ evt: 'speechStart' }))
      play?.(frame(samples))
    },
    async say(text: string, ms = 100): Promise<void> {
      this.begin(text)
      await sleep(ms)
      play?.(message({ evt: 'speechEnd' }))
    },
    breakOff(): void {
      play?.(message({ evt: 'streamStopped', error: 'gone' }))
      play = null
    },
    end(): void {
      clearInterval(silence)
      companion.end()
    },
  }
}
