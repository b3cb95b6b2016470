/*
 * Performs one action on a numbered control of a native application. The name or bundle id is
 * resolved first, and appTarget throws if that fails, so nothing is performed in an unresolved
 * application. Refusals are logged before they are thrown.
 */
import { getPlatformAdapter } from '../../control/index.ts'
import { ExplainedError } from '../../errors/index.ts'
import type { CapabilityParams } from '../catalogue/index.ts'
import { appTarget } from './appTarget.ts'
import { textOf } from './emitter.ts'

export async function nativeInteract(params: CapabilityParams) {
  const app = await appTarget(String(params.app))
  const ref = Number(params.ref)
  const action = params.action as 'press' | 'setValue' | 'focus'
  const result = await getPlatformAdapter().performOnElement(app, ref, action, {
    text: textOf(params.text),
    expect: textOf(params.expect),
  })
  const outcome = result.ok ? result.performed : `REFUSED: ${result.error}`
  console.log(`[Native:interact] ${action} #${ref} in ${app} → ${outcome}`)
  if (!result.ok) throw new ExplainedError(result.error || 'the action failed.')
  return { performed: result.performed }
}
