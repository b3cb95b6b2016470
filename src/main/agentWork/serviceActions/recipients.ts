import { listUserMessagesWith } from '../../records/conversations/index.ts'
import { getTask, listSentWith } from '../../records/tasks/index.ts'
import { mailsIn, mentions } from '../../services/links/index.ts'
import { type Action, onlyEnters } from './action.ts'
import type { Job } from './job.ts'
import { recipientsIn, saysSomething } from './parameters.ts'

/** Whether an action reaches others. What our own services add does that only as an invitation: mails are added as drafts. */
export const reachesOthers = ({ name, effect, route, input }: Action): boolean =>
  route === 'mcp'
    ? effect !== 'reads' && !onlyEnters(name)
    : ['acts', 'overwrites'].includes(effect) ||
      recipientsIn(input).some(({ path }) => /attendees/i.test(path))

const recipientsOf = ({ input }: Action): string[] =>
  recipientsIn(input).flatMap(({ value }) => mailsIn([value].flat().join('\n')))

/** To whom the user has agreed since the start. It may not have been sent yet as the next question comes. */
const agreed = new Set<string>()

export function noteAgreed(action: Action): void {
  if (reachesOthers(action)) for (const mail of recipientsOf(action)) agreed.add(mail)
}

/** Whether something has gone to a mail address before, which the user has agreed to then. */
const isKnown = (address: string): boolean =>
  agreed.has(address) ||
  listSentWith(address).some(
    ({ fields, isKept }) =>
      !isKept && fields.some(({ label, value }) => !saysSomething(label) && mailsIn(value).includes(address)),
  )

/** Why the user is asked before something goes to somebody new whose address Kaelo has only read, whatever they have ticked. */
export function whyOnlyRead(
  action: Action,
  { taskId = '', request }: Pick<Job, 'request'> & Partial<Pick<Job, 'taskId'>>,
): string | undefined {
  const { meta } = getTask(taskId) ?? {}
  if (!meta?.isFromOutside || !reachesOthers(action)) return undefined
  const { unnamed = [] } = meta
  const written = mailsIn(request)
  // Kaelo may have passed one on as the page has spelt it out.
  const isSpeltOut = (mail: string) =>
    !written.includes(mail) &&
    mentions(request, mail) &&
    !listUserMessagesWith(mail).some(said => mailsIn(said).includes(mail))
  const strangers = [...new Set(recipientsOf(action))].filter(
    mail => (unnamed.includes(mail) || isSpeltOut(mail)) && !isKnown(mail),
  )
  if (strangers.length === 0) return undefined
  return `You haven’t named ${strangers.join(', ')}. Kaelo has ${strangers.length > 1 ? 'them' : 'it'} from what others wrote.`
}
