/*
 * Asks for an optional reason and hands it to `onSubmit`, by Enter or by the button. The text is
 * kept under the task's id, and the parent decides through `onClose` when the field goes away.
 * Escape closes without emptying the text.
 */
import type { KeyboardEvent } from 'react'
import { RegButton, RegField } from '../../../../shared/index.ts'
import { createDrafts } from '../../../lib/value.ts'

const useReason = createDrafts()

interface FlagReasonProps {
  taskId: string
  onSubmit(reason: string | null): unknown
  onClose(): void
}

/** Asks the user what is wrong with a result. */
export function FlagReason({ taskId, onSubmit, onClose }: FlagReasonProps) {
  const [reason, setReason] = useReason(taskId)
  const submit = () => {
    // Closing and emptying come first, but `reason` still holds this render's text. A blank one
    // such as "  " is trimmed to nothing and handed on as null.
    onClose()
    setReason('')
    return onSubmit(reason.trim() || null)
  }
  const handleKey = (event: KeyboardEvent) => {
    if (event.key !== 'Enter' && event.key !== 'Escape') return
    event.preventDefault()
    if (event.key === 'Enter') submit()
    else onClose()
  }
  return (
    <>
      <RegField
        regId="taskDetail.reason-optional"
        surface="taskDetail"
        className="field"
        placeholder="Reason (optional)..."
        autoFocus
        value={reason}
        onChange={event => setReason(event.target.value)}
        onKeyDown={handleKey}
      />
      <RegButton regId="taskDetail.submit" surface="taskDetail" className="button" onClick={submit}>
        SUBMIT
      </RegButton>
    </>
  )
}
