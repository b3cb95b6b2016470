/** The sounds of the interface, which are computed. Without a working audio output, the page is silent. */

const VOLUME = 'tavik:volume'
const USUAL_VOLUME = 0.7

let volume = storedVolume()
let context: AudioContext | undefined
let master: GainNode | undefined
let hum: OscillatorNode | undefined
let humEnd: ReturnType<typeof setTimeout> | undefined

/** The hum ends after this time, even if nothing else ends it. */
const HUM_MS = 4000

function storedVolume(): number {
  const stored = Number.parseFloat(localStorage.getItem(VOLUME) ?? '')
  return stored >= 0 && stored <= 1 ? stored : USUAL_VOLUME
}

export const getMasterVolume = () => volume

/** Sets the volume of all later sounds. It is stored for the next start. */
export function setMasterVolume(wanted: number): void {
  volume = Math.min(1, Math.max(0, wanted))
  localStorage.setItem(VOLUME, `${volume}`)
}

/**
 * The sounds that are playing. When there are none, the output is suspended: an open one takes processor time even in
 * silence, and keeps the computer awake.
 */
const playing = new Set<AudioScheduledSourceNode>()

function follow(source: AudioScheduledSourceNode): void {
  playing.add(source)
  source.onended = () => {
    playing.delete(source)
    if (playing.size === 0) context?.suspend().catch(() => {})
  }
}

/** The page's one audio context, made at the first sound. */
export function getCtx(): AudioContext {
  context ??= new AudioContext()
  // This is called even if it runs, since it may be about to be suspended.
  context.resume().catch(() => {})
  return context
}

/** The gain through which all sounds go, set to the present volume. */
export function masterGain(ctx: AudioContext): GainNode {
  if (!master) {
    master = ctx.createGain()
    master.connect(ctx.destination)
  }
  master.gain.value = volume
  return master
}

export const playClick = sound(ctx => {
  const now = ctx.currentTime
  const burst = noise(ctx, 0.015, 0.3)
  const level = envelope(ctx, [now, 0.4])
  level.gain.exponentialRampToValueAtTime(0.001, now + 0.015)
  chain(burst, filter(ctx, 'bandpass', 800, 0.8), level, masterGain(ctx))
  sounding(burst, now, 0.02)
})

export const playAgentActivation = sound(ctx => {
  const now = ctx.currentTime
  const burst = noise(ctx, 0.02, 0.2)
  const click = envelope(ctx, [now, 0.5])
  click.gain.exponentialRampToValueAtTime(0.001, now + 0.02)
  chain(burst, filter(ctx, 'bandpass', 1200, 1.5), click, masterGain(ctx))
  sounding(burst, now, 0.03)

  stopAgentHum()
  const tone = oscillator(ctx, 'sawtooth', 3500)
  const level = envelope(ctx, [now + 0.05, 0], [now + 0.3, 0.04 * volume])
  chain(tone, filter(ctx, 'lowpass', 800), level, ctx.destination)
  tone.start(now + 0.05)
  hum = tone
  humEnd = setTimeout(stopAgentHum, HUM_MS)
})

export function stopAgentHum(): void {
  clearTimeout(humEnd)
  const running = hum
  hum = undefined
  running?.stop()
}

export const playBootComplete = sound(ctx => {
  const now = ctx.currentTime
  const bass = oscillator(ctx, 'sine', 55)
  chain(bass, envelope(ctx, [now, 0], [now + 0.4, 0.35 * volume], [now + 1.2, 0]), ctx.destination)
  sounding(bass, now, 1.3)
  setTimeout(playSnap, 500)
})

const playSnap = sound(ctx => {
  const now = ctx.currentTime
  const burst = noise(ctx, 0.008, 0.15)
  chain(burst, filter(ctx, 'highpass', 3000), envelope(ctx, [now, 0.7 * volume]), ctx.destination)
  sounding(burst, now, 0.01)
})

export const playDestructiveWarning = sound(ctx => {
  for (const start of [ctx.currentTime, ctx.currentTime + 0.35]) {
    const tone = oscillator(ctx, 'sine', 80)
    const wobble = oscillator(ctx, 'sine', 30)
    const swing = ctx.createGain()
    swing.gain.value = 20
    wobble.connect(swing)
    swing.connect(tone.frequency)
    const level = envelope(ctx, [start, 0], [start + 0.05, 0.3 * volume], [start + 0.25, 0])
    chain(tone, level, masterGain(ctx))
    sounding(tone, start, 0.3)
    sounding(wobble, start, 0.3)
  }
})

export const playAuthSuccess = sound(ctx => {
  for (const [k, from, to] of [
    [0, 440, 554],
    [1, 554, 659],
  ] as const) {
    const start = ctx.currentTime + 0.15 * k
    const tone = oscillator(ctx, 'sine', from)
    tone.frequency.setValueAtTime(from, start)
    tone.frequency.linearRampToValueAtTime(to, start + 0.15)
    const level = envelope(ctx, [start, 0], [start + 0.05, 0.25 * volume], [start + 0.2, 0])
    chain(tone, level, masterGain(ctx))
    sounding(tone, start, 0.25)
  }
})

/**
 * A function that plays a sound. If that fails nothing is heard and nothing else happens, since sounds are only an
 * ornament.
 */
function sound(build: (ctx: AudioContext) => void): () => void {
  return () => {
    try {
      build(getCtx())
    } catch {}
  }
}

/** Noise that fades out. A smaller decay lets it fade sooner. */
function noise(ctx: AudioContext, seconds: number, decay: number): AudioBufferSourceNode {
  const length = Math.floor(seconds * ctx.sampleRate)
  const buffer = ctx.createBuffer(1, length, ctx.sampleRate)
  const samples = buffer.getChannelData(0)
  for (let i = 0; i < length; i++) samples[i] = (Math.random() * 2 - 1) * Math.exp(-i / (length * decay))
  const source = ctx.createBufferSource()
  follow(source)
  source.buffer = buffer
  return source
}

function oscillator(ctx: AudioContext, type: OscillatorType, frequency: number): OscillatorNode {
  const node = ctx.createOscillator()
  follow(node)
  node.type = type
  node.frequency.value = frequency
  return node
}

function filter(ctx: AudioContext, type: BiquadFilterType, frequency: number, q?: number): BiquadFilterNode {
  const node = ctx.createBiquadFilter()
  node.type = type
  node.frequency.value = frequency
  if (q !== undefined) node.Q.value = q
  return node
}

type Point = readonly [time: number, level: number]

/** A gain that starts at the first point and moves in straight lines to the others. */
function envelope(ctx: AudioContext, [time, level]: Point, ...others: Point[]): GainNode {
  const node = ctx.createGain()
  node.gain.setValueAtTime(level, time)
  for (const [at, to] of others) node.gain.linearRampToValueAtTime(to, at)
  return node
}

function chain(first: AudioNode, ...others: AudioNode[]): void {
  others.reduce((from, to) => from.connect(to), first)
}

function sounding(source: AudioScheduledSourceNode, start: number, seconds: number): void {
  source.start(start)
  source.stop(start + seconds)
}
