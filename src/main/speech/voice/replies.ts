import type { Telling, TtsAudioChunk } from '../../../contract/index.ts'
import { isKept } from '../../../contract/workOf.ts'
import { ExplainedError, forUser } from '../../frame/errors/index.ts'
import { push } from '../../frame/messages/index.ts'
import { broadcastChiefState, sendOverlayEvent, setOverlayState } from '../../frame/orb/index.ts'
import { getVoiceConfig } from '../../frame/settings/index.ts'
import { splitSentences } from '../../frame/text/index.ts'
import { getMainWindow } from '../../frame/window/index.ts'
import { keptFrom } from '../../models/asking/index.ts'
import { buildTTSProviders, SpeechRefused, speakSentence } from './provider.ts'
import { cutAsWritten, cutWhole, sanitizeForSpeech } from './sentences.ts'

/** A reply that comes again within this time was asked for twice, and is spoken once. */
const SPEECH_DEDUPE_MS = 3000
const ECHO_CORPUS_WINDOW_MS = 15_000
/** So long it takes the microphone's echo cancellation to learn a new voice. Until then it lets some of it through. */
export const ECHO_LEARNED_MS = 2000
/** A microphone that hears a reply at all notices that within this time. */
export const ECHO_NOTICED_MS = 1000
const WATCHDOG = { perCharacter: 70, least: 4000, most: 600_000, slack: 3000 }

type Refusal = 'VOICE_DISABLED' | 'NO_TTS_PROVIDER'

interface Reply {
  /** Counts replies and silences. Sound with an earlier number is dropped, here and by the player. */
  readonly seq: number
  readonly stopped: AbortController
  /** Its text as it streams. */
  cut: ReturnType<typeof cutAsWritten>
  /** How often each sentence stands in that text, and how often it was spoken. */
  written: Map<string, number>
  readonly spoken: Map<string, number>
  /** What is being synthesised, one sentence after the other. */
  work: Promise<void>
  characters: number
  isAudible: boolean
  /** Whether the player has reported its sound. */
  isHeard: boolean
  /** Whether the player has all of its sound. */
  isWhole: boolean
  isRefused: boolean
  /** The agents whose work whoever speaks may not read. */
  readonly hidden: readonly string[]
  /** Whether it may quote them. */
  isKept: boolean
  /** Why a sentence couldn't be spoken: the first failure of the reply. */
  failure?: string
}

let sequence = 0
/** The reply that is being spoken, until its last word was heard. */
let current: Reply | null = null
let watchdog: ReturnType<typeof setTimeout> | undefined
let last = { words: '', at: 0 }

/** Sentences that were spoken lately: the microphone may hear them, too. */
let echoes: readonly { readonly words: string; readonly at: number }[] = []
/** When the last reply was to be heard. */
const audible = { from: Number.POSITIVE_INFINITY, to: 0 }

interface Follower {
  begins(): void
  /** The reply has been heard to its end, or was silenced. */
  ends(): void
}
let followers: readonly Follower[] = []

/** While the user speaks, what has been synthesised waits here. */
let quiet = Promise.resolve()
let release: (() => void) | null = null

export const isSpeaking = () => current !== null

/** Whether the reply that is being spoken has begun to sound. */
export const isAudible = () => current?.isAudible ?? false

/** Whether a reply, or its first `ms`, could be heard at some time between these two. */
export const wasAudible = (from: number, to: number, ms = Number.POSITIVE_INFINITY): boolean =>
  from < Math.min(audible.to, audible.from + ms) && to > audible.from

export const recentlySpoken = (): string[] =>
  echoes.filter(({ at }) => Date.now() - at <= ECHO_CORPUS_WINDOW_MS).map(({ words }) => words)

/** Has the sound of every reply followed. */
export function followSound(next: Follower): void {
  followers = [...followers, next]
}

/** What sounds stops where it is, and goes on from there. */
export function holdSound(isHeld: boolean): void {
  if (isHeld === (release !== null)) return
  release?.()
  release = null
  if (isHeld) {
    quiet = new Promise(resolve => {
      release = resolve
    })
  }
  if (!current) return
  play({ audioB64: '', last: false, hold: isHeld, seq: current.seq })
  if (current.isWhole) armWatchdog(current)
}

/**
 * The user has said more, so an answer to less isn't played to its end. Answers whether they have heard nothing of it
 * yet.
 */
export function giveWay(): boolean {
  if (!current) return false
  const isUnheard = !current.isAudible
  cutOff()
  push(getMainWindow(), 'chief:ttsDone')
  return isUnheard
}

/** The orb's page plays it. */
const play = (chunk: TtsAudioChunk) => sendOverlayEvent('chief:ttsAudio', chunk)

/** Stops what is being spoken, and drops the rest. Answers the number that the next sound has. */
function cutOff(): number {
  current?.stopped.abort()
  endSound()
  sequence += 1
  play({ audioB64: '', last: false, cancel: true, seq: sequence })
  return sequence
}

/** Kaelo falls silent. Answers whether it had said anything. */
export function silenceKaelo(): boolean {
  if (!current) return false
  cutOff()
  settle('voice')
  return true
}

function endSound(): void {
  clearTimeout(watchdog)
  current = null
  audible.to = Math.min(audible.to, Date.now())
}

function settle(context: string): void {
  endSound()
  setOverlayState('idle')
  broadcastChiefState('idle', { intensity: 0, context })
  push(getMainWindow(), 'chief:ttsDone')
  for (const { ends } of followers) ends()
}

/** Whether anybody would hear a reply. */
export const canSpeak = (): boolean => refusal() === null

function refusal(): Refusal | null {
  const config = getVoiceConfig()
  if (!config.voiceEnabled) return 'VOICE_DISABLED'
  return buildTTSProviders(config).length === 0 ? 'NO_TTS_PROVIDER' : null
}

function begin(): Reply {
  const reply: Reply = {
    seq: cutOff(),
    stopped: new AbortController(),
    cut: cutAsWritten(),
    written: new Map(),
    spoken: new Map(),
    work: Promise.resolve(),
    characters: 0,
    isAudible: false,
    isHeard: false,
    isWhole: false,
    isRefused: false,
    hidden: keptFrom(getVoiceConfig().voiceApiKeyId),
    isKept: false,
  }
  current = reply
  broadcastChiefState('speaking', { intensity: 0.9, context: 'voice' })
  setOverlayState('speaking')
  return reply
}

/** Speaks a sentence, unless it was heard before the text that holds it was given again. */
function queue(reply: Reply, sentence: string, written: Map<string, number>): void {
  const key = sentence.trim()
  const count = (written.get(key) ?? 0) + 1
  written.set(key, count)
  if (count <= (reply.spoken.get(key) ?? 0)) return
  reply.spoken.set(key, count)
  reply.work = reply.work.then(() => speak(reply, sentence))
}

async function speak(reply: Reply, sentence: string): Promise<void> {
  if (reply !== current || reply.isRefused) return
  const words = await sanitizeForSpeech(sentence)
  if (reply !== current || !words) return
  reply.characters += words.length
  try {
    const audio = await speakSentence(words, reply.stopped.signal)
    await quiet
    if (reply !== current) return
    if (!reply.isAudible) {
      Object.assign(audible, { from: Date.now(), to: Number.POSITIVE_INFINITY })
      reply.isAudible = true
      for (const { begins } of followers) begins()
    }
    const old = Date.now() - ECHO_CORPUS_WINDOW_MS
    echoes = [...echoes.filter(({ at }) => at >= old), { words, at: Date.now() }]
    play({ audioB64: audio.toString('base64'), last: false, seq: reply.seq })
  } catch (error) {
    if (reply !== current) return
    const failure = forUser(error, 'speech')
    reply.failure ??= failure
    reply.isRefused = error instanceof SpeechRefused
  }
}

const KEPT =
  'It may tell of an agent’s work that only some providers may read, and the one that speaks isn’t among them. A new conversation is read aloud again.'

/** Answers why nothing of it could be spoken, or not all, if that is so. */
async function end(reply: Reply): Promise<string | undefined> {
  await reply.work
  if (reply !== current) return undefined
  reply.isWhole = true
  play({ audioB64: '', last: true, seq: reply.seq })
  armWatchdog(reply)
  if (reply.isKept) return KEPT
  return reply.isAudible ? undefined : reply.failure
}

/**
 * The player's window may be gone, and nobody reports the end. So a reply ends after the longest time that it can take.
 */
function armWatchdog({ seq, characters }: Reply): void {
  const { perCharacter, least, most, slack } = WATCHDOG
  const wait = Math.min(most, Math.max(least, perCharacter * characters)) + slack
  clearTimeout(watchdog)
  if (release) return
  watchdog = setTimeout(() => {
    console.warn(`[TTS] seq=${seq} was not reported as played after ${wait} ms`)
    settle('voice-watchdog')
  }, wait)
}

/** The player has reported that the reply is heard. So it is there, however long that takes. */
export function playbackGoesOn(): void {
  if (!current) return
  if (!current.isHeard) audible.from = Date.now()
  current.isHeard = true
  if (current.isWhole) armWatchdog(current)
}

/** Speaks a finished text. */
export async function speakWhole(text: string): Promise<{ deduped?: true }> {
  const refused = refusal()
  if (refused) throw new ExplainedError(refused)
  const words = await sanitizeForSpeech(text)
  if (!words) return {}
  if (words === last.words && Date.now() - last.at < SPEECH_DEDUPE_MS) return { deduped: true }
  last = { words, at: Date.now() }
  const reply = begin()
  for (const sentence of splitSentences(words)) queue(reply, sentence, reply.written)
  const failure = await end(reply)
  if (failure) throw new ExplainedError(failure)
  return {}
}

/** Begins to speak a reply that is still being written. */
export function startStream(): { ok: true; streamId: string } | { ok: false; error: Refusal } {
  const error = refusal()
  return error ? { ok: false, error } : { ok: true, streamId: `${begin().seq}` }
}

const replyOf = (streamId: string) => (current && `${current.seq}` === streamId ? current : null)

/**
 * Takes the next piece of a reply. With "anew", it replaces all that was written so far. With "aside", it is a complete
 * text beside the reply, of which sentences may have been spoken already.
 */
export async function addToStream(
  streamId: string,
  text: string,
  telling?: Telling,
  workOf = '',
): Promise<void> {
  const reply = replyOf(streamId)
  if (!reply) return
  reply.isKept ||= isKept(workOf, reply.hidden)
  if (reply.isKept) return
  if (telling === 'aside') {
    const written = new Map<string, number>()
    for (const sentence of cutWhole(text)) queue(reply, sentence, written)
  } else {
    if (telling === 'anew') {
      reply.cut = cutAsWritten()
      reply.written = new Map()
    }
    for (const sentence of reply.cut.add(text)) queue(reply, sentence, reply.written)
  }
  await reply.work
}

export async function endStream(streamId: string): Promise<string | undefined> {
  const reply = replyOf(streamId)
  if (!reply) return undefined
  for (const sentence of reply.cut.end()) queue(reply, sentence, reply.written)
  return end(reply)
}

/** Silences the reply, even if its text is complete and only its sound is still playing. */
export function cancelStream(streamId: string): void {
  if (replyOf(streamId)) silenceKaelo()
}

export function playbackEnded(seq: number): void {
  if (current?.seq === seq) settle('voice')
}
