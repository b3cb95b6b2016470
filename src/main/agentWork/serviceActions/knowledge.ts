import { mailsIn } from '../../../contract/mails.ts'
import { STRANGERS, withoutMarks } from '../../../contract/workOf.ts'
import { besideEnvelopes } from '../../frame/text/index.ts'
import { isTooLong } from '../../models/asking/index.ts'
import { getTask } from '../../records/tasks/index.ts'
import { nameOfPlace } from '../../services/connections/index.ts'
import { systemPromptFor } from '../dispatch/index.ts'
import { buildSkillPromptLayers } from '../skills/index.ts'
import type { Offer } from './action.ts'
import type { Job } from './job.ts'
import { CONTENT } from './parameters.ts'

/** Whether an action writes something that people read, such as a mail. */
export const writesText = ({ effect, inputSchema: { properties } }: Offer): boolean =>
  effect !== 'reads' && Object.keys(properties ?? {}).some(name => CONTENT.test(name))

/** What the agent is, knows and has been corrected in, as for its other tasks. */
export function knowledgeFor({ agent, taskId, request }: Job, isShort = false, share = 1): string {
  const task = getTask(taskId)
  // With this, it isn't told that it can do nothing but write.
  const acting = task && { ...task, meta: { ...task.meta, changed: [] } }
  return systemPromptFor(agent, request, acting, isShort, share)
}

/** Asks with what the agent knows, where it writes something: all of it, or as much as the model can hold. */
export async function askWithKnowledge<T>(
  job: Job,
  isWanted: boolean,
  ask: (knowledge: string, hasShorter: boolean) => Promise<T>,
): Promise<T> {
  // At last, of all skills that fit only the best one gives its guidance.
  const all = () => [knowledgeFor(job), knowledgeFor(job, true), knowledgeFor(job, true, 0)]
  const forms = isWanted ? new Set(all()) : []
  for (const form of forms) {
    try {
      return await ask(`\n\n(This is who you are and what you know. Write accordingly.)\n\n${form}`, true)
    } catch (error) {
      if (!isTooLong(error)) throw error
    }
  }
  return ask('', false)
}

/** What the agent's skills say in that. A stranger may have written it, be it a line that only describes one. */
export function skillsFor({ agent, request }: Job): string[] {
  const { alwaysLayer, injectedBodies } = buildSkillPromptLayers(agent.id, request)
  return [alwaysLayer, injectedBodies].filter(Boolean)
}

/** The mail addresses to which something may go though the request doesn't name them. What others have taught the agent names none. */
export function mailsBesideRequest(job: Job): string[] {
  const own = besideEnvelopes(
    skillsFor(job).reduce((text, part) => text.replace(part, ''), knowledgeFor(job)),
  )
  // Google's calendars have such addresses, too, and a step's can be its target.
  const { targetResourceId, input, origin } = job
  const named = [targetResourceId, input, origin, nameOfPlace(job), withoutMarks(own, [STRANGERS])]
  return mailsIn(named.join('\n'))
}
