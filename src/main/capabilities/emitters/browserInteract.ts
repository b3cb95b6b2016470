/*
 * Clicks or types on one numbered element in the browser that frontBrowser finds, which throws if
 * there is none. The outcome is logged before a refusal becomes an ExplainedError, so the log
 * shows refusals as well as successes.
 */
import { interactWithElement } from '../../browser/index.ts'
import { ExplainedError } from '../../errors/index.ts'
import type { CapabilityParams } from '../catalogue/index.ts'
import { textOf } from './emitter.ts'
import { frontBrowser } from './frontBrowser.ts'

export async function browserInteract(params: CapabilityParams) {
  const ref = Number(params.ref)
  const action = params.action as 'click' | 'type'
  const result = await interactWithElement(await frontBrowser(), ref, action, {
    text: textOf(params.text),
    expectName: textOf(params.expect),
  })
  const outcome = result.ok ? result.performed : `REFUSED: ${result.error}`
  console.log(`[Browser:interact] ${action} #${ref} → ${outcome}`)
  if (!result.ok) throw new ExplainedError(result.error || 'the interaction failed.')
  return { performed: result.performed }
}
