import { useRef } from 'react'
import { useAction, useLatest } from '../../../shared/index.ts'
import { typeOver } from '../../lib/typeOver.ts'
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
  const ref = useRef<HTMLInputElement & HTMLTextAreaElement>(null)
  const latest = useLatest(record)
  const action = useAction(async () => {
    const { allowedProviderIds } = record
    const context = { ...Object.fromEntries(leaningOn.map(name => [name, record[name]])), allowedProviderIds }
    const answer = await window.tavik.ai.enhance(field, record[field], context)
    if (!answer.success) return answer
    if (!answer.value) return { ok: false, error: 'The model answered with nothing. Try again.' }
    if (latest.current[field] !== record[field]) {
      return { ok: false, error: 'You went on writing, so your text is as you left it.' }
    }
    if (typeOver(ref.current, answer.value)) return
    // If the user has left the step, they couldn't undo the change there, so their own text stays.
    change(last => (ref.current || !last[field] ? { [field]: answer.value } : {}))
  })
  return { ...action, ref }
}
