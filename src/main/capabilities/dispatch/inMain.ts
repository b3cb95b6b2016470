/*
 * Carries out an action through its emitter and words the outcome. A failure comes back as a
 * refusal, not as a rejected promise.
 */
import { forUser } from '../../errors/index.ts'
import type { CapabilityDescriptor, CapabilityParams, EmitKind } from '../catalogue/index.ts'
import type { DispatchContext } from '../context.ts'
import { runEmitter } from '../emitters/index.ts'
import { type DispatchOutcome, refused } from './outcomes.ts'

/** Runs a capability that needs no screen. */
export async function runInMain(
  { id, title, read }: CapabilityDescriptor,
  emit: EmitKind,
  params: CapabilityParams,
  context: DispatchContext,
): Promise<DispatchOutcome> {
  try {
    const result = await runEmitter(emit, params, context)
    const [did, ended] = whatHappened(emit, read)
    const evidence = `${emit} ${did} in the main process (no UI flow)`
    return { status: 'done', ending: 'done', id, result, evidence, message: `${title} — ${ended}` }
  } catch (error) {
    return refused(id, forUser(error, title))
  }
}

function whatHappened(emit: EmitKind, read = false): readonly [string, string] {
  // Checked before read, because here the emitter has merely built a proposal: the message must
  // not tell the model that the task itself is done.
  if (emit === 'cuTask') return ['proposal built', 'proposal ready']
  return read ? ['read executed', 'read complete'] : ['executed', 'done']
}
