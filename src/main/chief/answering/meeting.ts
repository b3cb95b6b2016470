import { ExplainedError } from '../../frame/errors/index.ts'
import { getChiefConfig } from '../../frame/settings/index.ts'
import { asOutsideText } from '../../frame/text/index.ts'
import type { MeetingQuestion } from '../../speech/meetings/index.ts'
import { isChiefPaused, PAUSED } from './pause.ts'
import { chiefChatFull } from './turn/index.ts'

/** “Is it ready?” is about what the lines before it name. The last one is the question itself. */
const JUST_SAID = 3
/** When a line was said, and by whom. Who speaks hasn’t been spoken of. */
const MARKS = /^(?:\[[^\]]*\] )+/

const HEARD =
  'Everybody there hears your answer, and anybody may have asked. So you aren’t told here what you know about the user or have done for them, and of your agents’ work only a little. What isn’t listed can exist and be done all the same: if it is asked for, neither deny nor guess it, and say that the user can ask you in the chat. Answer in one to three short sentences without any formatting, since they are spoken into the room.'
const SHOWN =
  'Only your user reads your answer, on their own screen. Answer in one to three short sentences without any formatting.'

/**
 * Answers a question that somebody has asked aloud in a meeting. It belongs to no conversation, and no action is
 * carried out for it.
 */
export async function answerInMeeting(asked: MeetingQuestion): Promise<string> {
  const { meetingId, title, lines, question, isSpoken, signal, staysLocal } = asked
  if (isChiefPaused()) return PAUSED
  const { agentId } = getChiefConfig()
  if (!agentId) throw new ExplainedError('Kaelo isn’t set up yet.')
  const message = [
    '[Meeting Mode]',
    'You attend a meeting, and were just asked something aloud. This is what was said last, with times from its start:',
    asOutsideText(`Title: ${title}\n\n${lines.join('\n')}`),
    '',
    `Question (transcribed): ${question}`,
    '',
    isSpoken ? HEARD : SHOWN,
    'You can do nothing during a meeting: whoever wants something done has to ask you in the chat.',
  ].join('\n')
  const justSaid = [title, ...lines.slice(-JUST_SAID).map(line => line.replace(MARKS, '')), question]
  const { content, event, undone } = await chiefChatFull(
    agentId,
    `meeting-${meetingId}`,
    message,
    [],
    undefined,
    {
      live: { text: '', actions: [] },
      signal,
      staysLocal,
      isOnlyTalk: true,
      saidInRoom: isSpoken ? justSaid.join('\n') : undefined,
    },
  )
  // Otherwise the failure would be read aloud in the room, and be in the minutes.
  if (event?.type === 'failure') throw new ExplainedError(event.reason)
  return [content.trim() || 'I do not have an answer to that.', undone].filter(Boolean).join(' ')
}
