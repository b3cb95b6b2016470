import { ExplainedError, forUser, messageOf } from '../../frame/errors/index.ts'
import { accountAmongSeveral } from '../../services/connections/index.ts'
import { carryOutActionByAction } from './act.ts'
import type { Job } from './job.ts'

/**
 * Does what a job asks for. If the user has several accounts at the service, the answer names the account, even if
 * nothing was found.
 */
export async function carryOutJob(job: Job, signal: AbortSignal) {
  const account = accountAmongSeveral(job.credentialId)
  if (!account) return carryOutActionByAction(job, signal)
  try {
    const end = await carryOutActionByAction(job, signal)
    return { ...end, result: end.result && `${end.result}\n\nAccount: ${account}` }
  } catch (cause) {
    signal.throwIfAborted()
    throw new ExplainedError(messageOf(cause), `${forUser(cause, 'acting')} Account: ${account}.`, { cause })
  }
}
