import { useEffect } from 'react'
import type { WorkflowNews } from '../../../../../contract/index.ts'
import { ANYBODY, STRANGERS } from '../../../../../contract/workOf.ts'
import { Icon, StateGlyph } from '../../../../shared/icons.tsx'
import { useRefresh } from '../../../lib/useRefresh.ts'
import { createValue } from '../../../lib/value.ts'
import { counted } from '../../../lib/wording.ts'
import styles from './Stopped.module.css'

/** By workflow: why it can't start now, although it is switched on. */
const reasons = createValue<Readonly<Record<string, string>>>({})

/** By workflow: what its runs have done while the user wasn't looking. */
const news = createValue<Readonly<Record<string, WorkflowNews>>>({})

/** Keeps these reasons up to date. What stops a workflow is often changed elsewhere, such as in the settings. */
export function useStoppedWorkflows(): void {
  useEffect(() => {
    void look()
    let timer: ReturnType<typeof setTimeout> | undefined
    // Reads them again after each event, so that the list says the same as the title bar.
    const stop = window.tavik.workflows.onEvent(() => {
      timer ??= setTimeout(() => {
        timer = undefined
        void look()
      }, 300)
    })
    return () => {
      clearTimeout(timer)
      stop()
    }
  }, [])
  useRefresh(look, 3)
}

async function look(): Promise<void> {
  try {
    const { listStopped, listNews } = window.tavik.workflows
    const [stopped, heard] = await Promise.all([listStopped(), listNews()])
    if (JSON.stringify(stopped) !== JSON.stringify(reasons.get())) reasons.set(stopped)
    if (JSON.stringify(heard) !== JSON.stringify(news.get())) news.set(heard)
  } catch (error) {
    console.warn('[Workflows] How they are is not known:', error)
  }
}

interface StoppedProps {
  workflowId: string
  /** Whether to also say why, and what the user can do. */
  explained?: boolean
  className?: string
}

/** A sign for workflows that can't start. It is the same everywhere, and shows nothing for all others. */
export function Stopped({ workflowId, explained, className = '' }: StoppedProps) {
  const reason = reasons.useValue()[workflowId]
  if (!reason) return null
  return (
    <span className={`${styles.stopped} ${className}`} title={explained ? undefined : reason}>
      <span className={`caption ${styles.word}`}>
        <Icon name="warning" size={12} />
        Stopped
      </span>
      {explained && (
        <span className="second" data-tvk-work-of={`${ANYBODY} ${STRANGERS}`}>
          {reason}
        </span>
      )}
    </span>
  )
}

const ENDED = {
  failed: 'Last run failed',
  'one failed': 'A run has failed',
  'in part': 'Last run done in part',
} as const

/** Says what the user should look at in the runs of a workflow, if there is anything. */
export function RunNews({ workflowId }: { workflowId: string }) {
  const { waiting = 0, ended } = news.useValue()[workflowId] ?? {}
  if (waiting === 0 && !ended) return null
  return (
    <span className={`second ${styles.news}`}>
      <StateGlyph state={waiting === 0 && ended !== 'in part' ? 'failed' : 'waiting'} />
      {waiting > 0 ? `${counted(waiting, 'step waits', 'steps wait')} for you` : ended && ENDED[ended]}
    </span>
  )
}
