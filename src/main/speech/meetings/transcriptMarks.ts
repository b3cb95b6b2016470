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
