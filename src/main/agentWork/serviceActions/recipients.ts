import type { TaskMeta } from '../../../contract/index.ts'
import { getAppPref, setAppPref } from '../../frame/storage/index.ts'
import { getTask } from '../../records/tasks/index.ts'
import { mailsIn } from '../../services/links/index.ts'
import { type Action, wordsInName } from './action.ts'
import type { Job } from './job.ts'
import { flattenFields, isContentOrSubject } from './parameters.ts'

/** Fields for those who get something. A contact that is only entered somewhere has an address, too. */
const GETS = /^(attendees?|bcc|cc|guests?|invitees?|recipients?|to)$/

/** The mail addresses in fields that say who gets something, and not what it says or is called. */
const recipientsAmong = (fields: readonly (readonly [path: string, value: unknown])[]): string[] =>
  fields
    .filter(([path]) => !isContentOrSubject(path) && !/(^|[. ])(name|title)$/i.test(path))
    .flatMap(([, value]) => mailsIn([value].flat().join('\n')))

/** Some servers say “drafts_create” for it. */
const isOnDraft = (name: string): boolean => wordsInName(name).some(word => /^drafts?$/.test(word))

/** Whom an action reaches. What only adds something can do that, too, but our own services add mails as drafts. */
function recipientsOf({ name, effect, route, input }: Action, taskId = ''): string[] {
  // “draft_reply” only writes one.
  if (effect === 'reads' || (isOnDraft(name) && !wordsInName(name).includes('send'))) return []
  const gets = route === 'rest' ? /^attendees?$/ : GETS
  const fields = flattenFields(input).map(({ path, value }) => [path, value] as const)
  // What sends a draft doesn't say to whom. The same task has said that when it made it.
  const sent = (isOnDraft(name) && getTask(taskId)?.meta.sent) || []
  const made = sent.filter(({ title }) => isOnDraft(title))
  return recipientsAmong([
    ...(effect === 'adds'
      ? fields.filter(([path]) => wordsInName(path).some(word => gets.test(word)))
      : fields),
    ...labelledFields(made),
  ])
}

const labelledFields = (sent: NonNullable<TaskMeta['sent']>) =>
  sent.flatMap(({ fields }) => fields.map(({ label, value }) => [label, value] as const))

/** To whom the user has agreed, or has had something sent. */
const AGREED = 'agreed_recipients'

export const listAgreedRecipients = (): string[] => JSON.parse(getAppPref(AGREED) ?? '[]')

export const noteAgreedRecipients = (action: Action, taskId?: string): void =>
  agreeTo(recipientsOf(action, taskId))

export const agreeTo = (mails: readonly string[]): void =>
  setAppPref(AGREED, JSON.stringify([...new Set([...listAgreedRecipients(), ...mails])]))

/** Why the user is asked before something goes to somebody new whose address Kaelo has only read, whatever they have ticked. */
export function doubtOfNewRecipients(
  action: Action,
  { taskId = '' }: Partial<Pick<Job, 'taskId'>>,
): string | undefined {
  const unnamed = getTask(taskId)?.meta.unnamed
  if (!unnamed) return undefined
  const [to, agreed] = [recipientsOf(action, taskId), listAgreedRecipients()]
  const strangers = unnamed.filter(mail => to.includes(mail) && !agreed.includes(mail))
  if (strangers.length === 0) return undefined
  return `You haven’t named ${strangers.join(', ')}. Kaelo has ${strangers.length > 1 ? 'them' : 'it'} from what others wrote.`
}
