import type { LevelEvent, TtsAudioChunk } from '../../contract/index.ts'
import { createMeter, SPECTRUM_SIZE } from '../shared/meter.ts'

/** If the clock of a sound output stands still for so long while something plays, the output is gone. */
const CLOCK_STALL_MS = 300

interface Output {
  readonly context: AudioContext
  /** All sound goes through this on its way to the speakers. */
  readonly analyser: AnalyserNode
  /** The last look at the output's clock: its own time, and the page's at that moment. */
  seen: { readonly clock: number; readonly at: number } | null
}

function openOutput(): Output {
  const context = new AudioContext()
  const analyser = new AnalyserNode(context, { fftSize: SPECTRUM_SIZE })
  analyser.connect(context.destination)
  return { context, analyser, seen: null }
}

/** Plays the sentences of a reply without gaps. It reports how loud they are, and when the last one has ended. */
export function createReplyPlayer(
  ended: (seq: number) => void,
  report: (levels: LevelEvent) => void,
): (chunk: TtsAudioChunk) => void {
  let output: Output | null = null
  const sounding = new Set<AudioBufferSourceNode>()
  const meter = createMeter(() => sounding.size === 0, report)
  let nextStart = 0
  let ending: ReturnType<typeof setTimeout> | undefined
  let current = -1
  /** Set while the user speaks, who may be saying something that ends the reply. */
  let isHeld = false
  /** Set when all sentences of the present reply have arrived. */
  let isWhole = false
  let work = Promise.resolve()

  function stop(): void {
    for (const source of sounding) {
      source.onended = null
      source.stop()
      source.disconnect()
    }
    sounding.clear()
    clearTimeout(ending)
    nextStart = 0
  }

  function working(): Output {
    const now = performance.now()
    const { context, seen } = output ?? {}
    if (context && seen && context.currentTime === seen.clock && now - seen.at > CLOCK_STALL_MS) {
      console.warn('[Voice] The clock of the audio output stands still: another output is opened')
      stop()
      void context.close()
      output = null
    }
    output ??= openOutput()
    if (isHeld) return output
    void output.context.resume()
    output.seen = { clock: output.context.currentTime, at: now }
    return output
  }

  async function play({ audioB64, seq }: TtsAudioChunk): Promise<void> {
    if (seq !== current) return
    const { context, analyser } = working()
    const bytes = Uint8Array.from(atob(audioB64), character => character.charCodeAt(0))
    const buffer = await context.decodeAudioData(bytes.buffer)
    if (seq !== current) return
    const source = context.createBufferSource()
    source.buffer = buffer
    source.connect(analyser)
    source.onended = () => sounding.delete(source)
    const start = Math.max(context.currentTime, nextStart)
    source.start(start)
    sounding.add(source)
    meter.start(analyser)
    nextStart = start + buffer.duration
  }

  /** Reports that a reply has ended. It may be late, since the next reply can begin before. */
  function finish(seq: number): void {
    if (seq !== current) return
    isWhole = true
    if (isHeld) return
    const left = output ? nextStart - output.context.currentTime : 0
    ending = setTimeout(
      () => {
        rest()
        ended(seq)
      },
      Math.max(0, left * 1000),
    )
  }

  function hold(isWanted: boolean): void {
    isHeld = isWanted
    clearTimeout(ending)
    if (!output) return
    output.seen = null
    if (isHeld) {
      void output.context.suspend()
    } else if (sounding.size > 0) {
      void output.context.resume()
    }
    if (isWhole) finish(current)
  }

  /** Suspends the output. An open one takes processor time even in silence, and keeps the computer awake. */
  function rest(): void {
    // A suspended output no longer reports the end of its sounds.
    sounding.clear()
    isWhole = false
    if (!output) return
    output.seen = null
    void output.context.suspend()
  }

  return chunk => {
    if (chunk.cancel) {
      stop()
      rest()
      current = chunk.seq
      isHeld = false
      return
    }
    if (chunk.hold !== undefined) {
      hold(chunk.hold)
      return
    }
    work = work
      .then(() => (chunk.last ? finish(chunk.seq) : play(chunk)))
      .catch(error => console.error('[Voice] A sentence could not be played:', error))
  }
}
