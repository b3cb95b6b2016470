import { useEffect } from 'react'
import { Icon } from '../../../../shared/icons.tsx'
import { useRefresh } from '../../../lib/useRefresh.ts'
import { createValue } from '../../../lib/value.ts'
import styles from './Stopped.module.css'

/** Why workflows that are switched on can't start now, by their ids. */
const reasons = createValue<Readonly<Record<string, string>>>({})

export const useWhyStopped = (workflowId: string): string | undefined => reasons.useValue()[workflowId]

/** For the view in which they are shown: what stops them is mended elsewhere, such as in the settings. */
export function useStoppedWorkflows(): void {
  useEffect(() => void look(), [])
  useRefresh(look, 3)
}

async function look(): Promise<void> {
  try {
    const now = await window.tavik.workflows.listStopped()
    if (JSON.stringify(now) !== JSON.stringify(reasons.get())) reasons.set(now)
  } catch (error) {
    console.warn('[Workflows] Which of them can start is not known:', error)
  }
}

interface StoppedProps {
  workflowId: string
  /** Says why, too, and what to do. */
  explained?: boolean
  className?: string
}

/** The one sign of a workflow that can't start, wherever it stands; nothing for the others. */
export function Stopped({ workflowId, explained, className = '' }: StoppedProps) {
  const reason = useWhyStopped(workflowId)
  if (!reason) return null
  return (
    <span className={`${styles.stopped} ${className}`} title={explained ? undefined : reason}>
      <span className={styles.word}>
        <Icon name="warning" size={12} />
        Stopped
      </span>
      {explained && <span className="second">{reason}</span>}
    </span>
  )
}
