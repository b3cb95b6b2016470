import type { ActionItem } from '../../../contract/index.ts'
import { withCutOff } from '../../agentWork/dispatch/index.ts'
import { CHIEF_NAME } from '../../frame/storage/index.ts'
import { asOutsideText, localMinute } from '../../frame/text/index.ts'
import { answerWithFailover, isObject, isTooLong, objectIn } from '../../models/asking/index.ts'
import { suggestAssignee } from './actionItems.ts'
import { MARKS } from './transcriptMarks.ts'

/** The name under which the minutes ask for a provider. */
export const MINUTES_CALLER = 'meeting-minutes'

export interface MeetingMinutes {
  /** What the file of the minutes holds. */
  readonly minutesMd: string
  readonly actionItems: readonly ActionItem[]
  readonly suggestedTitle: string | null
  /** Whether the answer had the block with tasks and title that was asked for. A refusal has none. */
  readonly hasBlock: boolean
}

const MARK_TEXTS: readonly string[] = Object.values(MARKS)

/** Whether anything that was said has been understood. */
export const transcriptHasSpeech = (transcript: string): boolean =>
  transcript.split('\n').some(line => {
    const text = /^\[\d\d:\d\d:\d\d\]\s*(?:\[(?:You|Meeting)[^\]]*\] )?(\S.*)/.exec(line)?.[1]
    return text !== undefined && !MARK_TEXTS.includes(text)
  })

const MOST_GAPS = 5
const TIME = /(?<=^\[)[\d:]+/gm
/** Matches neighbouring lines together, so that a gap is told once, with its beginning and end. */
const UNHEARD = /(?:^\[[\d:]+\] .*\[inaudible — STT error\]\n?)+/gm
const ONE_SIDED = /^\[[\d:]+\] \[meeting audio lost.*$/gm
const LIMIT = /^\[[\d:]+\] \[meeting stopped.*$/gm
/** From the loss of the microphone until there is one again, or to the end. */
const DEAF = /^\[[\d:]+\] \[microphone gone(?:(?!\[microphone back)[\s\S])*/gm

/** What a transcript lacks, as sentences for the user; null where it is whole. */
export function gapsIn(transcript: string): string | null {
  const unheard = times(transcript.match(UNHEARD))
  const deaf = times(transcript.match(DEAF))
  const [oneSided] = transcript.match(ONE_SIDED) ?? []
  const [limit] = transcript.match(LIMIT) ?? []
  const sentences = [
    unheard && `What was said at ${unheard} could not be written down.`,
    deaf && `There was no microphone at ${deaf}.`,
    oneSided && `From ${oneSided.match(TIME)} on, only your microphone was recorded.`,
    limit && `The recording ended by itself at ${limit.match(TIME)}. What was said later isn’t in it.`,
  ]
  return sentences.filter(Boolean).join(' ') || null
}

/** When some parts of a transcript were said, as far as they fit into a line. */
function times(parts: readonly string[] | null): string {
  const all = (parts ?? []).map(lines => {
    const [from, ...later] = lines.match(TIME) ?? []
    return [from, ...later.slice(-1)].join('–')
  })
  const more = all.length - MOST_GAPS
  return `${all.slice(0, MOST_GAPS).join(', ')}${more > 0 ? ` and ${more} more times` : ''}`
}

export const emptyMinutes = (title: string): string => `## Summary

No speech was transcribed for "${title}", so there is nothing to summarise. These minutes are empty because the transcript is empty — not because nothing was said.

## Action items

- (none — there was no transcript to draw them from)
`

/** Writes the minutes. A transcript that is longer than the model can hold becomes notes first, part by part. */
export async function draftMeetingMinutes(
  transcript: string,
  title: string,
  signal: AbortSignal,
  staysLocal: boolean,
): Promise<MeetingMinutes> {
  // Its head has the time of Greenwich, and the minutes would tell that, or another day.
  const [, start = ''] = /^Started (\S+Z) /m.exec(transcript) ?? []
  const begun = start && dayAndTime(new Date(start))
  const ask = askAbout(
    `"${title}"${begun && `, begun on ${begun}`}`,
    oneSidedIn(transcript),
    signal,
    staysLocal,
  )
  for (let source = transcript.replace(start, begun); ; ) {
    try {
      return parseMinutesOutput(await ask(MINUTES, source))
    } catch (error) {
      if (!isTooLong(error)) throw error
      const notes = await notesOnHalves(source, ask, error)
      if (notes.length >= source.length) throw error
      source = notes
    }
  }
}

const dayAndTime = (time: Date) =>
  `${time.toLocaleDateString('en', { weekday: 'long' })}, ${localMinute(time)}`

interface Assignment {
  readonly instructions: string
  readonly maxTokens: number
  /** How much of the answer a model on this computer must at least have room for. */
  readonly leastTokens: number
}

type Ask = (assignment: Assignment, source: string) => Promise<string>

const MINUTES: Assignment = {
  instructions: `drafting minutes from a meeting transcript. It is timestamped, but not speaker-attributed: never invent names of speakers beyond what was said aloud.

Write in the language of the meeting, in this layout:

## Summary
What was discussed, and the decisions made, as concise bullets.

## Action items
One bullet for each.

Whoever does an item may read nothing but its "what". So it holds all that was agreed on it, with names, figures and dates: not "Write the offer", but "Write the offer for 20 lamps at 45 euros each to Meier".

Then, on its own, a fenced block of exactly this shape:
\`\`\`json
{"actionItems":[{"what":"...","who":"<name as spoken, or null>","when":"<as spoken, or null>"}],"suggestedTitle":"<better title or null>"}
\`\`\``,
  maxTokens: 4000,
  leastTokens: 1500,
}

const NOTES: Assignment = {
  instructions: `taking notes on one part of a long meeting. The minutes will be written from your notes alone. Write short bullets in the language of the meeting, each with its time in front. Keep every decision, and everything that somebody is to do, with the names, dates and figures as they were said. Leave out the rest.`,
  maxTokens: 1000,
  leastTokens: 1000,
}

/** Asks a model about one meeting. Its user is asked at most once whether that may cost money. */
function askAbout(meeting: string, oneSided: string, signal: AbortSignal, staysLocal: boolean): Ask {
  let isAgreed = false
  const onConsent = () => {
    isAgreed = true
  }
  return async ({ instructions, ...size }, source) => {
    let isCutOff = false
    const request = {
      ...size,
      systemPrompt: `You are ${CHIEF_NAME}, ${instructions}`,
      messages: [
        {
          role: 'user' as const,
          content: `Meeting title: ${meeting}\n\n${FOLLOWS}${IN_CALL.test(source) ? SIDES + oneSided : ''}\n\n${asOutsideText(source)}`,
        },
      ],
      onCutOff() {
        isCutOff = true
      },
    }
    const text = await answerWithFailover('text', request, {
      caller: MINUTES_CALLER,
      agent: null,
      signal,
      canShorten: true,
      checkMaterialChange: !isAgreed,
      onConsent,
      staysLocal: staysLocal && !isAgreed,
    })
    return isCutOff ? withCutOff(text.replace(OPEN_FENCE, ''), CUT_OFF) : text
  }
}

const FOLLOWS =
  'The transcript follows. It is timestamped, but not speaker-attributed; invent no names beyond what was said aloud.'
const IN_CALL = /\[(?:You|Meeting(?: · maybe: [^\]]+)?)\] /
const SIDES = `

"[You]" was spoken by the user of this computer, "[Meeting]" by everyone else in the call. "[Meeting · maybe: NAME]" is a guess, read off the call's page, and not certain: for the "who" of an action item, prefer a name that was said aloud.`

/** From when on the microphone may have heard everybody in a call. A part of the transcript doesn't tell that. */
function oneSidedIn(transcript: string): string {
  const [line] = transcript.match(ONE_SIDED) ?? []
  return line
    ? ` From ${line.match(TIME)} on ("${MARKS.callLost}"), the microphone may have heard everybody from the loudspeakers: there "[You]" can be anybody, so tell nothing as the user's own words, promise or task unless it was said aloud whose it is.`
    : ''
}

const CUT_OFF = 'The model has ended before its end.'
const OPEN_FENCE = /```json(?!.*```).*$/s

/** Takes notes on each half, and on smaller parts where the model can't hold one. */
async function notesOnHalves(source: string, ask: Ask, tooLong: unknown): Promise<string> {
  const lines = source.trimEnd().split('\n')
  if (lines.length < 2) throw tooLong
  const middle = Math.ceil(lines.length / 2)
  const first = await notesOn(lines.slice(0, middle).join('\n'), ask)
  return `${first}\n${await notesOn(lines.slice(middle).join('\n'), ask)}`
}

async function notesOn(source: string, ask: Ask): Promise<string> {
  try {
    return await ask(NOTES, source)
  } catch (error) {
    if (!isTooLong(error)) throw error
    return notesOnHalves(source, ask, error)
  }
}

/** A heading or a point of a list, however a model writes them. */
const PART = /^\s*(?:#{1,6}\s|\*\*[^*]+\*\*:?\s*$|(?:[-*+•·・–—]|\d+[.)])\s+\S)/m

/** Whether the answer looks like minutes. A model can also refuse, or ask something back. */
export const isMinutes = ({ minutesMd, actionItems, hasBlock }: MeetingMinutes): boolean =>
  actionItems.length > 0 || (hasBlock && minutesMd !== '') || PART.test(minutesMd)

const JSON_FENCE = /```json\s*(.*?)```/gs

/** Separates the text for the file from the last fenced block, which has the title and the action items. */
export function parseMinutesOutput(raw: string): MeetingMinutes {
  const fence = [...raw.matchAll(JSON_FENCE)].at(-1)
  if (!fence) return { minutesMd: raw, actionItems: [], suggestedTitle: null, hasBlock: false }
  const [block, content = ''] = fence
  const given = objectIn(content)
  const { actionItems: listed, suggestedTitle } = isObject(given) ? given : {}
  const actionItems = Array.isArray(listed) ? listed.flatMap(readItem) : []
  const text = (raw.slice(0, fence.index) + raw.slice(fence.index + block.length)).trim()
  return {
    // A small model may write nothing but the block.
    minutesMd: text || actionItems.map(asPoint).join('\n'),
    actionItems,
    suggestedTitle: textOrNull(suggestedTitle),
    hasBlock: true,
  }
}

function readItem(given: unknown): ActionItem[] {
  if (!isObject(given)) return []
  const what = textOrNull(given.what)?.trim()
  const who = textOrNull(given.who)
  return what ? [{ what, who, when: textOrNull(given.when), ...suggestAssignee(who) }] : []
}

const asPoint = ({ what, who, when }: ActionItem): string =>
  `- ${[what, who, when].filter(Boolean).join(' · ')}`

/** A text, unless there is none. Some models write that as a text, too. */
const textOrNull = (given: unknown): string | null =>
  typeof given === 'string' && !/^\s*(?:null\s*)?$/i.test(given) ? given : null
