import type { CommandAuditRow } from '../../contract/index.ts'
import { getAgent } from '../agents/index.ts'
import { askUser } from '../window/index.ts'
import { explainDanger } from './dangers.ts'

const RUN = 0
const DECLINE = 1

/** What a dialog shows whole on a small display. */
const MOST_LINES = 25
const MOST_CHARACTERS = 2000

const linesOf = (text: string): string[] => text.split(/\r\n|[\n\r\u2028\u2029]/)

/** Nobody can agree to what they can't see. */
export const isTooLongToAsk = (command: string): boolean =>
  command.length > MOST_CHARACTERS || linesOf(command).length > MOST_LINES

/** What would be invisible, or turn the order of the letters around, stands there as its number. */
const plainly = (text: string): string =>
  text.replace(/[^\P{C}\t]|\p{Zl}|\p{Zp}/gu, sign => `‹U+${sign.codePointAt(0)?.toString(16).toUpperCase()}›`)

/** Asks whether a command may run. No page can answer in the user's place. */
export async function isAllowedByUser(row: CommandAuditRow): Promise<boolean> {
  const options = {
    type: 'warning' as const,
    title: 'Run Command',
    message: `${getAgent(row.agent_id)?.name ?? 'An agent'} wants to run a command on this computer`,
    detail: [
      // Indented, so that no line of it can pass for one of the question.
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
