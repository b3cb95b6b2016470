import { asOutsideText, firstPart } from '../../frame/text/index.ts'
import { isTooLong } from '../../models/asking/index.ts'
import { getTask } from '../../records/tasks/index.ts'
import { whenAsked } from '../dispatch/index.ts'
import type { JobSoFar } from './job.ts'
import { addToTaskMeta } from './send.ts'

/** What the user wants, and all that models may know when they choose what is done. */
export function taskForModel({ request, targetResourceId, done, taskId }: JobSoFar): string {
  const now = new Date()
  const asked = whenAsked(getTask(taskId))
  const { timeZone } = Intl.DateTimeFormat().resolvedOptions()
  return [
    request,
    '',
    `(It is ${now.toLocaleString('en-GB', { dateStyle: 'full', timeStyle: 'short' })}, ${timeZone}.)`,
    ...(asked ? [`(${asked})`] : []),
    ...(targetResourceId ? [`(It is about the one with the id ${targetResourceId}.)`] : []),
    ...(done.length > 0 ? [`(Done so far, in this order: ${done.map(({ name }) => name).join(', ')}.)`] : []),
  ].join('\n')
}

/** How much of each answer is kept at least. With less, a model can't see what it is about. */
const LEAST = 500

/**
 * Asks a model with what an earlier step has handed over, and all that the services have answered for a job so far. Where it
 * can't hold that, the longest texts are cut, and the task says so.
 */
export async function askWithAnswers<T>(
  job: JobSoFar,
  ask: (answers: string, canShorten: boolean) => Promise<T>,
  handedOver = '',
): Promise<T> {
  const longest = Math.max(handedOver.length, ...job.done.map(({ answer }) => answer.length))
  if (longest === 0) return ask('', false)
  for (let most = longest; ; most = Math.floor(most / 2)) {
    const canShorten = most / 2 >= LEAST
    try {
      const result = await ask(inputOf(handedOver, most) + answersOf(job, most), canShorten)
      if (most < longest) addToTaskMeta(job.taskId, { cutOff: whyCut(most, longest) })
      return result
    } catch (error) {
      if (!isTooLong(error) || !canShorten) throw error
    }
  }
}

const inputOf = (handedOver: string, most: number): string =>
  handedOver &&
  `\n\n(This is what an earlier step has handed over.)\n\n${asOutsideText(cut(handedOver, most))}`

function answersOf({ done }: JobSoFar, most: number): string {
  if (done.length === 0) return ''
  const answers = done.map(({ name, answer }) => `${name}:\n${cut(answer, most)}`)
  return `\n\n(This is what they have answered.)\n\n${asOutsideText(answers.join('\n\n'))}`
}

function cut(answer: string, most: number): string {
  const first = firstPart(answer, most)
  const more = answer.length - first.length
  return more > 0 ? `${first}\n[Cut off here: ${more.toLocaleString('en')} more characters]` : answer
}

const whyCut = (most: number, whole: number): string =>
  `The model can't hold all that was read, only the first ${most.toLocaleString('en')} of ${whole.toLocaleString('en')} ` +
  'characters. Ask for less at once, or choose a larger model.'
