import { useState } from 'react'
import { createPortal } from 'react-dom'
import { useAction } from '../../../../shared/index.ts'
import { Confirmation } from '../../layers/Confirmation.tsx'

interface Removal {
  readonly kind: 'agent' | 'connection'
  readonly id: string
  readonly name: string
  /** The button that asks for it. */
  readonly regId: string
  /** What that button says. */
  readonly action: string
  remove(): Promise<unknown>
}

/** Removes something at once, unless workflows need it: then its user first reads which, and agrees. */
export function useRemoval({ kind, id, name, regId, action, remove }: Removal) {
  const [workflows, setWorkflows] = useState<readonly string[]>([])
  const { run, error } = useAction(async () => {
    const needing = await window.tavik.workflows.listNeeding(id)
    if (needing.length === 0) return remove()
    setWorkflows(needing)
  })
  const areMany = workflows.length > 1
  const question =
    workflows.length > 0 &&
    // Over the drawer, not in it: the drawer moves what is fixed within it.
    createPortal(
      <Confirmation
        open
        regId={regId}
        title={`${action} ${name}?`}
        action={action}
        onConfirm={remove}
        onClose={() => setWorkflows([])}
      >
        {areMany ? 'These workflows need' : 'This workflow needs'} {name}:{' '}
        {workflows.map(workflow => `“${workflow}”`).join(', ')}.
        <br />
        <strong>
          {areMany ? 'They start' : 'It starts'} nothing until you have chosen another {kind} there.
        </strong>
      </Confirmation>,
      document.body,
    )
  return { run, error, question }
}
