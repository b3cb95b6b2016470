import { ExplainedError } from '../../frame/errors/index.ts'
import { answerWithFailover, resolveProvider } from '../../models/asking/index.ts'
import { withOpenAddresses } from '../../services/links/index.ts'
import { requestForTask, shortener, whyCutOff } from '../dispatch/index.ts'
import { hasChanged, type JobSoFar } from './job.ts'
import { askWithAnswers, taskForModel } from './reading.ts'
import { addToTaskMeta } from './send.ts'
import { callOptionsFor } from './takeTool.ts'

const TELLS =
  'You have looked into the connected service for this, and nothing else is to be done. Answer the request from what was ' +
  'found, in its language. Say so plainly where something wasn’t found. Claim nothing as done that isn’t in the list.'

/** Small models take what they have read for what they were asked to do. */
const ONLY_READ =
  ' Nothing was changed, sent or created for this. Where the request asks for that, say that it wasn’t done.'

/** What was sent isn't done by that: a payment can have been declined. */
const MAY_BE_REFUSED =
  ' Whether something was really done, only what was answered says: tell it where that speaks of a refusal or a failure.'

/**
 * Lets the next step of a workflow get rows and texts exactly as they were found. Models make mistakes when they copy
 * them.
 */
const WHOLE =
  ' Another step works on your answer. Where it needs what was found as it stands, write {{name}} in its place, such as {{search}}.'

/** Tells the user, or the next step of a workflow, what the services have answered. */
export async function putAnswersIntoWords(job: JobSoFar, signal: AbortSignal): Promise<string> {
  const { agent, taskId, request, isStep, providerId, done } = job
  // No model is needed to ask a service by its name and a few words, so the answer is given as it is.
  if (!resolveProvider('text', { caller: 'acting', agent, providerId })) return done.at(-1)?.answer ?? ''
  const asked = requestForTask(agent, taskId, request)
  const about = [TELLS, hasChanged(job) ? MAY_BE_REFUSED : ONLY_READ, isStep ? WHOLE : ''].join('')
  const ask = (answers: string, canShorten: boolean) => {
    const content = `${taskForModel(job)}\n\n(${about})${answers}`
    return answerWithFailover(
      'text',
      {
        ...asked,
        messages: [{ role: 'user', content }],
        onCutOff: (limit, why) => addToTaskMeta(taskId, { cutOff: whyCutOff(why, limit) }),
      },
      {
        ...callOptionsFor(job, signal),
        canShorten,
        caller: 'acting',
        shorten: shortener(agent, taskId, request),
      },
    )
  }
  const said = await askWithAnswers(job, ask, job.input)
  if (!said.trim()) {
    throw new ExplainedError('The model answered nothing. Try again, or choose another model for this agent.')
  }
  const now = [job.input, ...done.map(({ answer }) => answer)]
  const told = withOpenAddresses(said, { fromUser: [request], now, before: [] })
  return isStep ? told.replace(/\{\{([^{}]+)\}\}/g, (place, name) => answerOf(name, job) || place) : told
}

const answerOf = (wanted: string, { done }: JobSoFar): string =>
  done
    .filter(({ name }) => name === wanted)
    .map(({ answer }) => answer)
    .join('\n\n')
