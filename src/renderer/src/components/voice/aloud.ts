import type { ChiefTurnText, Telling } from '../../../../contract/index.ts'
import { createValue } from '../../lib/value.ts'

interface Reading {
  readonly conversation: string
  /** Set if the reply answers something that the user has said aloud. */
  readonly wasSpoken: boolean
  /** Whether the reply is to be read aloud. The reply may come sooner than the settings that say so. */
  readonly isWanted: Promise<boolean>
  /** The id of its sound in the main process; null if nothing can be spoken. */
  stream?: Promise<string | null>
  failure?: string
  /** Set if the user has gone on speaking. The next reply is then heard instead of this one. */
  isOver?: true
}

/** By turn: replies that are read aloud while they are written. */
const readings = new Map<string, Reading>()

/** The conversation whose reply is being heard. The sound ends later than the text. */
export const heard = createValue<{ readonly conversation: string; readonly stream: string } | null>(null)

/** The conversations in which the user has spoken their next message. Its reply is then read aloud, too. */
const spokenIn = new Set<string>()

/** The conversations whose last reply wasn't heard, since the user went on speaking. */
const unheardIn = new Set<string>()

/** Whether the next reply also has to answer what the last one did. This is true only once. */
export const takeUnheard = (conversation: string): boolean => unheardIn.delete(conversation)

export function answerAloud(conversation: string, isUnheard = false): void {
  const before = [...readings.values()].filter(each => each.conversation === conversation && !each.isOver)
  if (isUnheard || before.some(({ stream }) => !stream)) unheardIn.add(conversation)
  for (const reading of before) {
    reading.isOver = true
    void reading.stream?.then(stream =>
      stream === null ? undefined : window.tavik.voice.speakStreamCancel(stream),
    )
  }
  spokenIn.add(conversation)
  tellDue()
}

/** Notes that no reply will come, since nothing was sent. */
export function answerNothing(conversation: string): void {
  if (!spokenIn.delete(conversation)) return
  tellDue()
  window.tavik.conversation.replyEnd()
}

/**
 * Tells the main process whether a reply is still to come. It keeps the conversation open meanwhile, however long the
 * chief thinks.
 */
function tellDue(): void {
  window.tavik.conversation.replyDue(spokenIn.size > 0 || readings.size > 0)
}

/** Reads the reply to a turn aloud, beginning with its first sentence, if the user wants that. */
export async function readAloud(turnId: string, conversation: string): Promise<void> {
  const wasSpoken = spokenIn.delete(conversation)
  const isWanted = wantsToHear(wasSpoken)
  readings.set(turnId, { conversation, wasSpoken, isWanted })
  if (!(await isWanted)) readings.delete(turnId)
  tellDue()
}

async function wantsToHear(wasSpoken: boolean): Promise<boolean> {
  const { voiceEnabled, speakAllReplies } = await window.tavik.voice.getConfig()
  return voiceEnabled && (wasSpoken || speakAllReplies)
}

function tell({ turnId, text, workOf }: ChiefTurnText, telling?: Telling): void {
  const reading = readings.get(turnId)
  if (!reading || reading.isOver || (!reading.stream && !text.trim())) return
  reading.stream ??= begin(reading)
  void reading.stream.then(stream =>
    stream === null ? undefined : window.tavik.voice.speakStreamText(stream, text, telling, workOf),
  )
}

const NO_VOICE = 'This reply isn’t read aloud: no voice is connected. Connect one in Settings → Connections.'

async function begin(reading: Reading): Promise<string | null> {
  if (!(await reading.isWanted) || reading.isOver) return null
  const answer = await window.tavik.voice.speakStreamStart()
  if (!answer.ok) {
    if (answer.error === 'NO_TTS_PROVIDER') reading.failure = NO_VOICE
    return null
  }
  heard.set({ conversation: reading.conversation, stream: answer.streamId })
  return answer.streamId
}

interface Ending {
  readonly hasFailed: boolean
  /** Whether the reply ends with a question that has to be answered with a click. */
  readonly asksUser: boolean
}

/**
 * Has to be called when a reply's text is complete, or its turn has failed. Answers why it can't be heard, if that is
 * so.
 */
export async function endReading(
  turnId: string,
  { hasFailed, asksUser }: Ending,
): Promise<string | undefined> {
  const reading = readings.get(turnId)
  readings.delete(turnId)
  if (!reading || !(await reading.isWanted)) return undefined
  if (asksUser && reading.wasSpoken) window.tavik.voice.needsUser()
  tellDue()
  const failure = await endStream(reading, hasFailed)
  window.tavik.conversation.replyEnd()
  if (failure) window.tavik.voice.notice(failure)
  return failure
}

async function endStream(reading: Reading, hasFailed: boolean): Promise<string | undefined> {
  const id = await reading.stream
  if (!id) return reading.failure
  if (hasFailed) {
    await window.tavik.voice.speakStreamCancel(id)
    return undefined
  }
  const reason = await window.tavik.voice.speakStreamEnd(id)
  return reason && `This reply could not be read aloud. ${reason}`
}

/** Stops Kaelo's voice, in one conversation or in all. */
export function hush(conversation?: string): void {
  const now = heard.get()
  if (!now || (conversation && now.conversation !== conversation)) return
  void window.tavik.voice.speakStreamCancel(now.stream)
}

/** Reads this page's replies aloud. Answers a function that ends this. */
export function followReplies(): () => void {
  const { chief, voice } = window.tavik
  voice.onTtsDone(() => heard.set(null))
  const subscriptions = [
    chief.onDelta(piece => tell(piece, piece.reset && 'anew')),
    chief.onProse(prose => tell(prose, 'aside')),
  ]
  return () => {
    for (const unsubscribe of subscriptions) unsubscribe()
  }
}
