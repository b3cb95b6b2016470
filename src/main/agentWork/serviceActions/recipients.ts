import type { TaskMeta } from '../../../contract/index.ts'
import { inPlainSigns, mailsIn } from '../../../contract/mails.ts'
import { getAppPref, setAppPref } from '../../frame/storage/index.ts'
import { hasOutsideText } from '../../frame/text/index.ts'
import { getTask, isUnseen } from '../../records/tasks/index.ts'
import { type Action, effectByName, type Input, wordsInName } from './action.ts'
import type { JobSoFar } from './job.ts'
import { knowledgeFor, mailsBesideRequest, skillsFor } from './knowledge.ts'
import type { SettledAction } from './oneAction.ts'
import { flattenFields, isContentOrSubject } from './parameters.ts'

/** Fields for those who get something. A contact that is only entered somewhere has an address, too. */
const GETS = /^(attendees?|bcc|cc|guests?|invitees?|recipients?|to)$/

/**
 * Entries that reach somebody else than they seem to: mail programs leave out blanks and remarks, so that
 * “bob@firm.example .evil.example” isn't Bob.
 */
const oddEntriesIn = (list: string): string[] =>
  inPlainSigns(list)
    // A name in front of an address. Between the quotes of two names, there can be an address as well.
    .replace(/"([^"]*)"(?=\s*<)/g, (quoted, name) => (/[@.。:]/.test(withoutMails(name)) ? quoted : ''))
    // A comma in a remark ends no entry.
    .replace(/\([^()@,;<]*[,;<][^()@]*\)/g, '()')
    .split(/[,;<]|(?<=[)>])、(?=[^@.、]*[(<])/)
    // What leads to an address or stands around it, as in “mailto:” or JSON. In quotes, a comma can be a part of one.
    .map(entry => entry.replace(/^(?:[^@]*:)?(?:[\s([]|"(?!\s*@))*|(?<=[\p{L}\p{N}])[^\p{L}\p{N}]+$/gu, ''))
    // “@here”, “Roma @ Harbour” and the number of a mail, as in “4f@host-3”, lead to nobody outside.
    .filter(entry => /^.[^@]*@.*[.。:]/su.test(entry))
    .filter(entry => /\s/.test(entry) || !/^[^@)]*\n$/.test(withoutMails(entry)))

const withoutMails = (entry: string): string =>
  mailsIn(entry).reduce((rest, mail) => rest.replaceAll(mail, '\n'), entry)

/** Whether a list holds nothing but whole addresses, in a row or each in brackets behind a name. */
function isPlainList(list: string): boolean {
  const mails = mailsIn(list)
  const short = inPlainSigns(list).replace(/[^\s,;<>()]+/g, word => (mails.includes(word) ? '@' : word))
  return short.split(/[,;]/).every(part => /^(?:[\s@]*|(?:[\p{L}\p{M}.'\s-]*[<(]@[>)])+\s*)$/u.test(part))
}

const saysWhoGets = (path: string): boolean => wordsInName(path).some(word => GETS.test(word))

/** Whether a field is the address in one that says who gets something, as in `{ to: { value: … } }`. */
const isPartOfRecipient = (path: string): boolean =>
  /\.\w*(data|name|text|value)s?$/i.test(path) && saysWhoGets(path.replace(/\w+$/, ''))

/** The mail addresses in fields that say who gets something, and not what it says or is called. */
const recipientsAmong = (fields: readonly (readonly [path: string, value: unknown])[]): string[] =>
  fields
    .filter(
      ([path]) =>
        isPartOfRecipient(path) || !(isContentOrSubject(path) || /(^|[. ])(name|title)$/i.test(path)),
    )
    .flatMap(([path, value]) => {
      const entries = [value].flat().map(String)
      const unclear = saysWhoGets(path) ? entries.filter(each => !isPlainList(each)) : []
      return [...mailsIn(entries.join('\n')), ...unclear.flatMap(oddEntriesIn)]
    })

/** Some servers say “drafts_create” for it. */
const isOnDraft = (name: string): boolean => wordsInName(name).some(word => /^drafts?$/.test(word))

/** Whom an action reaches. What only adds something can do that, too, but our own services add mails as drafts. */
function recipientsOf({ name, effect, route, input }: Action, taskId: string): string[] {
  // “draft_reply” only writes one.
  if (effect === 'reads' || (isOnDraft(name) && !wordsInName(name).includes('send'))) return []
  const gets = route === 'rest' ? /^attendees?$/ : GETS
  const fields = fieldsOf(input)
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

const fieldsOf = (input: Input) => flattenFields(input).map(({ path, value }) => [path, value] as const)

const labelledFields = (sent: NonNullable<TaskMeta['sent']>) =>
  sent.flatMap(({ fields }) => fields.map(({ label, value }) => [label, value] as const))

/** To whom the user has agreed, or has had something sent. */
const AGREED = 'agreed_recipients'
/** By tool: who may stand in what it does, such as a draft. That isn't a yes to a mail, or to a share in a project. */
const MENTIONED = 'agreed_mentions'

export const listAgreedRecipients = (key = AGREED): string[] => JSON.parse(getAppPref(key) ?? '[]')

/** `named` are those whom the question about an action has named beside the ones that it reaches. */
export const noteAgreedRecipients = (action: Action, taskId: string, named: readonly string[] = []): void =>
  agreeTo([...recipientsOf(action, taskId), ...named])

export const agreeToMention = (tool: string, mails: readonly string[]): void =>
  agreeTo(
    mails.map(mail => `${tool} ${mail}`),
    MENTIONED,
  )

export const agreeTo = (mails: readonly string[], key = AGREED): void =>
  setAppPref(key, JSON.stringify([...new Set([...listAgreedRecipients(key), ...mails])]))

/**
 * Whom the user is asked about before something goes to anybody new, whatever they have ticked: all new mail addresses in what
 * Kaelo has ordered after reading what others wrote. These choose how they write one there: what stands nowhere else, the agent
 * has made out of the order.
 */
export function newRecipients(action: Action, job: JobSoFar): string[] {
  const { request, taskId } = job
  if (!isUnseen(request)) return []
  const agreed = listAgreedRecipients()
  const ordered = mailsIn(request).filter(mail => !agreed.includes(mail))
  const known = [...agreed, ...mailsBesideRequest(job), ...mailsRead(action, job)]
  const strangers = recipientsOf(action, taskId).filter(
    mail => ordered.includes(mail) || !known.includes(mail),
  )
  return strangers.length > 0 ? [...new Set([...strangers, ...ordered])] : []
}

/** The mail addresses in what was looked up for a job, and in what an action changes. */
function mailsRead({ present }: Action, { done }: JobSoFar): string[] {
  // Many servers don't say which of their tools only look something up.
  const read = done.map(({ effect, answer }) => (['reads', 'overwrites'].includes(effect) ? answer : ''))
  return mailsIn(JSON.stringify([read, present]))
}

/**
 * Why the user is asked about a change, whatever they have ticked. What an agent has learnt can be a page's words, its skills
 * are mostly a stranger's, and one vendor searches the web for each answer. None of that may say who gets its mails.
 */
export function doubtOfUnnamedAddresses(
  { action, chosen, provider }: SettledAction,
  job: JobSoFar,
): string | undefined {
  const { agent, request } = job
  const hasStudied = hasOutsideText(knowledgeFor(job))
  const isSkilled = skillsFor(job).length > 0
  if (!hasStudied && !isSkilled && provider !== 'perplexity') return undefined
  const named = [...mailsIn(request), ...mailsBesideRequest(job), ...listAgreedRecipients()]
  const known = hasStudied ? named : [...named, ...mailsRead(action, job)]
  const mentioned = listAgreedRecipients(MENTIONED)
  const written = recipientsAmong(fieldsOf(chosen)).filter(
    mail => !mentioned.includes(`${action.name} ${mail}`),
  )
  const reached = recipientsOf(action, job.taskId).filter(mail =>
    mentioned.some(each => each.endsWith(` ${mail}`)),
  )
  const stranger = [...written, ...reached].find(mail => !known.includes(mail))
  if (!stranger) return undefined
  const other = isSkilled ? `one of ${agent.name}’s skills` : 'a page that the model has found on the web'
  const from = hasStudied ? `a page that ${agent.name} has studied` : other
  return `You haven’t named ${stranger}. It can come from ${from}.`
}

/**
 * Whom a mail is written to. Who sends it, or gets a copy of each, tells nothing of that. The user's own address can stand
 * anywhere else, too.
 */
function writtenTo(input: Input): string[] {
  const fields = fieldsOf(input).filter(
    ([path]) => !wordsInName(path).some(word => /^(attendees?|cc|from|reply|sender)$/.test(word)),
  )
  const to = recipientsAmong(
    fields.filter(([path]) => /(?<!bcc )\b(recipients?|to)\b/.test(wordsInName(path).join(' '))),
  )
  return to.length > 0 ? to : recipientsAmong(fields)
}

const areAmong = (mails: readonly string[], others: readonly string[]): boolean =>
  mails.length > 0 && mails.every(mail => others.includes(mail))

/** Why the user is asked about a mail, whatever they have ticked: models send one again, in other words or to fewer or more. */
export function doubtOfRepeat(name: string, chosen: Input, { agent, done }: JobSoFar): string | undefined {
  const mails = writtenTo(chosen)
  const isAgain = done.some(({ name: before, input }) => {
    const others = before === name ? writtenTo(input) : []
    // What is forwarded or shared isn't worded anew.
    const isMail = fieldsOf({ ...input, ...chosen }).some(([path]) => /subject$/i.test(path))
    return isMail && (areAmong(mails, others) || areAmong(others, mails))
  })
  return effectByName(name) === 'acts' && isAgain
    ? `${agent.name} has sent a mail to the same people before. It may be the same in other words.`
    : undefined
}
