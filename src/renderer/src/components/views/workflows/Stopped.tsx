import { useEffect } from 'react'
import type { WorkflowNews } from '../../../../../contract/index.ts'
import { Icon, StateGlyph } from '../../../../shared/icons.tsx'
import { useRefresh } from '../../../lib/useRefresh.ts'
import { createValue } from '../../../lib/value.ts'
import { counted } from '../../../lib/wording.ts'
import styles from './Stopped.module.css'

/** Why workflows that are switched on can't start now, by their ids. */
const reasons = createValue<Readonly<Record<string, string>>>({})

/** What came of runs while nobody looked, by the same ids. */
const news = createValue<Readonly<Record<string, WorkflowNews>>>({})

/** For the view in which they are shown: what stops them is mended elsewhere, such as in the settings. */
export function useStoppedWorkflows(): void {
  useEffect(() => {
    void look()
    let timer: ReturnType<typeof setTimeout> | undefined
    // What has begun to wait, or has ended, is told here as soon as in the title bar.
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
  /** Says why, too, and what to do. */
  explained?: boolean
  className?: string
}

/** The one sign of a workflow that can't start, wherever it stands; nothing for the others. */
export function Stopped({ workflowId, explained, className = '' }: StoppedProps) {
  const reason = reasons.useValue()[workflowId]
  if (!reason) return null
  return (
    <span className={`${styles.stopped} ${className}`} title={explained ? undefined : reason}>
      <span className={`caption ${styles.word}`}>
        <Icon name="warning" size={12} />
        Stopped
      </span>
      {explained && <span className="second">{reason}</span>}
    </span>
  )
}

const ENDED = { failed: 'Last run failed', 'in part': 'Last run done in part' } as const

/** What its user should look at in the runs of a workflow, if there is anything. */
export function RunNews({ workflowId }: { workflowId: string }) {
  const { waiting = 0, ended } = news.useValue()[workflowId] ?? {}
  if (waiting === 0 && !ended) return null
  return (
    <span className={`second ${styles.news}`}>
      <StateGlyph state={waiting === 0 && ended === 'failed' ? 'failed' : 'waiting'} />
      {waiting > 0 ? `${counted(waiting, 'step waits', 'steps wait')} for you` : ended && ENDED[ended]}
    </span>
  )
}
