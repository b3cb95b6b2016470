import { getAppPref, setAppPref } from '../../frame/storage/index.ts'
import { listUserMessagesWith } from '../../records/conversations/index.ts'
import { getTask, listSentWith } from '../../records/tasks/index.ts'
import { mailsIn, mentions, namesMail } from '../../services/links/index.ts'
import { type Action, onlyEnters } from './action.ts'
import type { Job } from './job.ts'
import { recipientsIn, saysSomething } from './parameters.ts'

/** Whether an action reaches others. What our own services add does that only as an invitation: mails are added as drafts. */
export const reachesOthers = ({ name, effect, route, input }: Action): boolean =>
  route === 'mcp'
    ? effect !== 'reads' && !onlyEnters(name)
    : ['acts', 'overwrites'].includes(effect) ||
      recipientsIn(input).some(({ path }) => /attendees/i.test(path))

/** Whether nobody gets anything by an address in this field: it is part of a text, or of what something is called. */
const onlyTells = (path: string): boolean => saysSomething(path) || /(^|[. ])(name|title)$/i.test(path)

const recipientsOf = ({ input }: Action): string[] =>
  recipientsIn(input)
    .filter(({ path }) => !onlyTells(path))
    .flatMap(({ value }) => mailsIn([value].flat().join('\n')))

/** To whom the user has agreed. Their tasks can be gone by now, or not have sent anything yet. */
const AGREED = 'agreed_recipients'
const MOST_KEPT = 5000

const listAgreed = (): string[] => JSON.parse(getAppPref(AGREED) || '[]')

export function noteAgreed(action: Action): void {
  const mails = reachesOthers(action) ? recipientsOf(action) : []
  if (mails.length === 0) return
  setAppPref(AGREED, JSON.stringify([...new Set([...listAgreed(), ...mails])].slice(-MOST_KEPT)))
}

/** Those of these mail addresses to which nothing has gone yet, and nobody has agreed. */
function newAmong(mails: readonly string[]): string[] {
  const agreed = listAgreed()
  const others = mails.filter(mail => !agreed.includes(mail))
  if (others.length === 0) return []
  const fields = listSentWith(others).flatMap(({ isKept, fields }) => (isKept ? [] : fields))
  const sentTo = new Set(fields.flatMap(({ label, value }) => (onlyTells(label) ? [] : mailsIn(value))))
  return others.filter(mail => !sentTo.has(mail))
}

/** Why the user is asked before something goes to somebody new whose address Kaelo has only read, whatever they have ticked. */
export function whyOnlyRead(
  action: Action,
  { taskId = '', request }: Pick<Job, 'request'> & Partial<Pick<Job, 'taskId'>>,
): string | undefined {
  const { meta } = getTask(taskId) ?? {}
  if (!meta?.isFromOutside || !reachesOthers(action)) return undefined
  const { unnamed = [] } = meta
  const written = mailsIn(request)
  // Kaelo may have passed one on as the page, or the user, has spelt it out.
  const isSpeltOut = (mail: string) =>
    !written.includes(mail) &&
    mentions(request, mail) &&
    !listUserMessagesWith(mail.replace(/\W.*$/, '')).some(said => namesMail(said, mail))
  const read = [...new Set(recipientsOf(action))].filter(mail => unnamed.includes(mail) || isSpeltOut(mail))
  const strangers = newAmong(read)
  if (strangers.length === 0) return undefined
  return `You haven’t named ${strangers.join(', ')}. Kaelo has ${strangers.length > 1 ? 'them' : 'it'} from what others wrote.`
}
