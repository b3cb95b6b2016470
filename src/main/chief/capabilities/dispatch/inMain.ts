/*
 * Runs an emitter directly in the main process and turns whatever comes of it into a settled
 * outcome, so that callers needn't catch its errors. A result becomes 'done', an abort 'stopped',
 * a `MaybeDoneError` 'failed', and any other error a refusal.
 */
import { forUser } from '../../../frame/errors/index.ts'
import { unlessAborted } from '../../../frame/work/index.ts'
import type { CapabilityDescriptor, CapabilityParams, EmitKind } from '../catalogue/index.ts'
import type { DispatchContext } from '../context.ts'
import { MaybeDoneError, runEmitter } from '../emitters/index.ts'
import { endingOf } from './deeds.ts'
import { refusedOutcome, type SettledOutcome } from './outcomes.ts'

/** Runs a capability that needs no screen. */
export async function runInMain(
  descriptor: CapabilityDescriptor,
  emit: EmitKind,
  params: CapabilityParams,
  context: DispatchContext,
): Promise<SettledOutcome> {
  const { id, title, read } = descriptor
  const { signal } = context
  try {
    // The emitter is already running when the wait begins. An abort ends only the wait here, which
    // is why the evidence for a stopped action says that it may still take effect.
    const running = runEmitter(emit, params, context)
    const result = await (signal ? unlessAborted(running, signal) : running)
    const [did, ended] = whatHappened(emit, read)
    const evidence = `${emit} ${did} in the main process (no UI flow)`
    // The entry for an agent can still need the user's approval.
    const ending =
      (result as { gated?: unknown } | undefined)?.gated === true ? 'handoff' : endingOf(descriptor)
    return { status: 'done', ending, id, result, evidence, message: `${title} — ${ended}` }
  } catch (error) {
    // Asked before the kind of error: once the user has stopped the turn, even an emitter's own
    // failure is reported as stopped.
    if (signal?.aborted) {
      const message = `The user stopped '${id}' while it was under way — treating as NOT done.`
      const evidence = read ? 'nothing was read' : 'it may still take effect'
      return { status: 'failed', ending: 'stopped', id, message, evidence }
    }
    // Ordinary errors mean that nothing was done. A `MaybeDoneError` must not be reported that
    // way, or the action might be repeated.
    if (!(error instanceof MaybeDoneError)) return refusedOutcome(id, forUser(error, title))
    const { sentence } = error
    return { status: 'failed', ending: 'failed', id, message: sentence, reason: sentence, evidence: '' }
  }
}

function whatHappened(emit: EmitKind, read = false): readonly [string, string] {
  // This kind only builds a proposal, so its evidence mustn't say that anything was executed.
  if (emit === 'cuTask') return ['proposal built', 'proposal ready']
  return read ? ['read executed', 'read complete'] : ['executed', 'done']
}
