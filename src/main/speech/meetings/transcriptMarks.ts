import { CHIEF_NAME } from '../../frame/storage/index.ts'

/** Lines of the transcript that nobody has said. */
export const MARKS = {
  inaudible: '[inaudible — STT error]',
  warning: '[15 minutes to the 3h limit]',
  limit: '[meeting stopped — 3h limit]',
  callLost: '[meeting audio lost — your side only]',
  deaf: '[microphone gone — nothing is heard]',
  hears: '[microphone back]',
} as const

const REPLY = new RegExp(`^(?:\\[[\\d:]+\\] )?\\[${CHIEF_NAME}\\] (.*)$`, 'gm')

/** What Kaelo has answered in some lines of a transcript, with their times or without. */
export const repliesIn = (transcript: string): string[] =>
  Array.from(transcript.matchAll(REPLY), ([, reply = '']) => reply)

/** Begins an answer that only the user has read. It can say what others there aren't to know. */
export const UNSPOKEN = `[${CHIEF_NAME} · unspoken]`

const UNSPOKEN_LINE = new RegExp(`^(?:\\[[\\d:]+\\] )?\\[${CHIEF_NAME} · unspoken\\] [^\\n]*\\n?`, 'gm')

/** Some lines of a transcript without the answers that nobody else has heard. */
export const withoutUnspoken = (transcript: string): string => transcript.replace(UNSPOKEN_LINE, '')
