import { getTask, listSentWith } from '../../records/tasks/index.ts'
import { mailsIn, mentionsMail } from '../../services/links/index.ts'
import { type Action, effectOf, wordsInName } from './action.ts'
import type { Job } from './job.ts'
import { recipientsIn, saysSomething } from './parameters.ts'

/** Fields for those who get something. A contact that is only entered somewhere has an address, too. */
const GETS = /^(attendees?|bcc|cc|guests?|invitees?|recipients?|to)$/

/** Whether an action reaches others. What only adds something can do that, too, but our own services add mails as drafts. */
export function reachesOthers({ name, effect, route, input }: Action): boolean {
  if (effectOf(name) === 'adds' && wordsInName(name).includes('draft')) return false
  const gets = route === 'rest' ? /^attendees?$/ : GETS
  return (
    effect !== 'adds' ||
    recipientsIn(input).some(({ path }) => wordsInName(path).some(word => gets.test(word)))
  )
}

/** Whether something has gone to a mail address before, which the user has agreed to then. */
const hasSentTo = (address: string): boolean =>
  listSentWith(address).some(
    ({ fields, isKept }) =>
      !isKept && fields.some(({ label, value }) => !saysSomething(label) && mailsIn(value).includes(address)),
  )

/** Why the user is asked before something goes to somebody new whose address Kaelo has only read, whatever they have ticked. */
export function whyOnlyRead(action: Action, { taskId, request }: Job): string | undefined {
  const { meta } = getTask(taskId) ?? {}
  if (!meta?.isFromOutside || !reachesOthers(action)) return undefined
  const { unnamed = [] } = meta
  const written = mailsIn(request)
  // Kaelo may have passed one on as the page has spelt it out.
  const isRead = (mail: string) =>
    unnamed.includes(mail) || (!written.includes(mail) && mentionsMail(request, mail))
  const to = recipientsIn(action.input).flatMap(({ value }) => mailsIn([value].flat().join('\n')))
  const strangers = [...new Set(to)].filter(mail => isRead(mail) && !hasSentTo(mail))
  if (strangers.length === 0) return undefined
  return `You haven’t named ${strangers.join(', ')}. Kaelo has ${strangers.length > 1 ? 'them' : 'it'} from what others wrote.`
}
