import type { CommandAuditRow } from '../../../contract/index.ts'
import { askUser } from '../../frame/window/index.ts'
import { getAgent } from '../../records/agents/index.ts'
import { explainDanger } from './dangers.ts'

const RUN = 0
const DECLINE = 1

/** The most that a dialog can show at once on a small display. */
const MOST_LINES = 25
const MOST_CHARACTERS = 2000

const linesOf = (text: string): string[] => text.split(/\r\n|[\n\r\u2028\u2029]/)

/** Whether a command is too long to be seen whole in a question. Nobody can agree to what they can't see. */
export const isTooLongToAsk = (command: string): boolean =>
  command.length > MOST_CHARACTERS || linesOf(command).length > MOST_LINES

/** Shows signs by their numbers that would be invisible, or that turn the order of the letters around. */
const plainly = (text: string): string =>
  text.replace(/[^\P{C}\t]|\p{Zl}|\p{Zp}/gu, sign => `‹U+${sign.codePointAt(0)?.toString(16).toUpperCase()}›`)

/** Asks the user whether a command may run, in a dialog of the system. No page can answer that for them. */
export async function isAllowedByUser(row: CommandAuditRow): Promise<boolean> {
  const options = {
    type: 'warning' as const,
    title: 'Run Command',
    message: `${getAgent(row.agent_id)?.name ?? 'An agent'} wants to run a command on this computer`,
    detail: [
      // The command is indented, so that none of its lines looks like a part of the question.
      ...linesOf(row.command).map(line => `    ${plainly(line)}`),
      '',
      `In the folder: ${plainly(row.cwd)}`,
      '',
      explainDanger(row.command),
    ].join('\n'),
    buttons: ['Run', 'Decline'],
    defaultId: DECLINE,
    cancelId: DECLINE,
    noLink: true,
  }
  const { response } = await askUser(options)
  return response === RUN
}
