import type { MeetingRow, TranscriptLine } from '../../../contract/index.ts'
import { forUser } from '../../frame/errors/index.ts'
import { push } from '../../frame/messages/index.ts'
import { oneLine, writeWhenRoom } from '../../frame/storage/index.ts'
import { getMainWindow } from '../../frame/window/index.ts'
import { withoutEcho } from '../voice/index.ts'
import { openTranscript } from './files.ts'
import { createSegmentQueue } from './segments.ts'
import type { MeetingEvent, Voice } from './state.ts'
import { MARKS, repliesIn } from './transcriptMarks.ts'

/** Failures that can come with every sentence. Each is told once, and again only if it has gone well in between. */
type Lasting = 'transcription-failed' | 'transcript-unsaved' | 'names-missing'

export type Heard = Extract<MeetingEvent, { readonly type: 'segment' | 'sttFailed' }>

interface Reader {
  /** Whether the main window shows this meeting. */
  readonly isShown: () => boolean
  /** Answers whether the words were dealt with. If not, they are written into the transcript as they are. */
  readonly onHeard?: (heard: Heard) => boolean
}

/** Writes down what is said in one meeting, however long after its end. */
export function openScribe(
  { id, mode, transcriptPath }: Pick<MeetingRow, 'id' | 'mode' | 'transcriptPath'>,
  { isShown, onHeard = () => false }: Reader,
) {
  const transcript = openTranscript(transcriptPath)
  const lines: TranscriptLine[] = []
  const replies = repliesIn(transcript.read())
  const failing = new Set<Lasting>()

  function tellOnce(what: Lasting, reason: string): void {
    if (isShown() && !failing.has(what))
      push(getMainWindow(), 'meeting:announce', { reason: `${what}: ${reason}` })
    failing.add(what)
  }

  function add(offsetMs: number, text: string, voice?: Voice | null): void {
    const line = oneLine(`${voice ? linePrefix(mode, voice) : ''}${text}`)
    transcript.add(offsetMs, line)
    replies.push(...repliesIn(line))
    save()
    lines.push({ offsetMs, line })
    if (isShown()) push(getMainWindow(), 'meeting:transcriptLine', { offsetMs, line })
  }

  function save(): void {
    const write = () => {
      try {
        transcript.write()
        if (failing.delete('transcript-unsaved') && isShown()) {
          push(getMainWindow(), 'meeting:announce', { reason: 'transcript-saved' })
        }
      } catch (error) {
        const reason = forUser(error, 'meeting: transcript')
        const sentence = reason.replace(' and try again.', ': the text is then saved by itself.')
        tellOnce('transcript-unsaved', sentence)
        throw error
      }
    }
    try {
      writeWhenRoom(`the transcript of the meeting ${id}`, write)
    } catch {
      // `write` has told the user already. The text is written together with the next line.
    }
  }

  function hear(heard: Heard): void {
    if (onHeard(heard)) return
    add(heard.startOffsetMs, heard.type === 'segment' ? heard.text : MARKS.inaudible, heard.voice)
  }

  const speech = createSegmentQueue(
    { meetingId: id, transcriptPath },
    {
      onText(voice, startOffsetMs, text) {
        failing.delete('transcription-failed')
        const reply = voice.echoOf === undefined ? undefined : replies[voice.echoOf]
        const own = reply ? withoutEcho(text, [reply]) : text
        if (own) hear({ type: 'segment', at: Date.now(), startOffsetMs, text: own, voice })
      },
      onFailure(voice, startOffsetMs, reason) {
        tellOnce('transcription-failed', reason)
        hear({ type: 'sttFailed', at: Date.now(), startOffsetMs, voice })
      },
      onKept: reason => tellOnce('transcription-failed', reason),
    },
  )

  /** Kaelo's last answer, counted from the meeting's first. */
  const lastReply = () => replies.length - 1

  return { lines, speech, add, save, tellOnce, lastReply, read: transcript.read }
}

export type Scribe = ReturnType<typeof openScribe>

/** Says whose words they are. Only a call has more than one side. */
function linePrefix(mode: MeetingRow['mode'], { lane, maybeName }: Voice): string {
  if (mode !== 'virtual') return ''
  if (lane === 'you') return '[You] '
  return maybeName ? `[Meeting · maybe: ${maybeName}] ` : '[Meeting] '
}
