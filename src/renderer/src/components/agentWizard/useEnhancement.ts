import { useAction } from '../../../shared/index.ts'
import type { AgentWizardState, Change } from './record.ts'

type Field = 'primaryResponsibility' | 'expertiseTags' | 'workStyle'
type Context = 'jobTitle' | 'department' | 'tone' | 'outputFormat'

/** Lets a model write one field of the record anew, from what the record says already. */
export function useEnhancement(
  field: Field,
  leaningOn: readonly Context[],
  record: AgentWizardState,
  change: Change,
) {
  return useAction(async () => {
    const { allowedProviderIds } = record
    const context = { ...Object.fromEntries(leaningOn.map(name => [name, record[name]])), allowedProviderIds }
    const answer = await window.tavik.ai.enhance(field, record[field], context)
    if (!answer.success) return answer
    if (!answer.value) return { ok: false, error: 'The model answered with nothing. Try again.' }
    // Whoever has come back to the step and written something else keeps that.
    change(last => (last[field] === record[field] ? { [field]: answer.value } : {}))
  })
}
