/*
 * Offers what can be done with a task in its present state: copying at any time, aborting while it
 * is at work, retrying after an error and flagging a finished result. Apart from copying, actions
 * on the task run through `act`. Whether the flag form is open is the parent's state, which the
 * button reads from `flagging` and changes through `onFlagging`.
 */
import { useEffect, useState } from 'react'
import type { Task } from '../../../../../contract/index.ts'
import { isOpenAfterPress, RegButton } from '../../../../shared/index.ts'
import { announce } from '../../../../shared/spoken/Announcements.tsx'
import { copyPicture, copyText } from '../../../lib/copyText.ts'
import { classifyArtifactPath } from '../../artifact/artifactPath.ts'
import { serviceOf } from './Marks.tsx'
import type { Act, TaskDetailProps } from './props.ts'
import styles from './TaskDetailPanel.module.css'

interface ButtonsProps extends Pick<TaskDetailProps, 'onRetry' | 'onFlagIncorrect'> {
  readonly task: Task
  readonly liveText: string
  readonly flagging: boolean
  readonly act: Act
  onFlagging(flagging: boolean): void
}

export function TaskButtons({ task, liveText, flagging, act, onFlagging, ...on }: ButtonsProps) {
  const { id, status, flagged, result, text, artifactPath } = task
  const { onRetry, onFlagIncorrect } = on
  // A picture is copied as a picture. Otherwise the first text that isn't empty wins: live text,
  // then the stored result, then the task's own text, so a task without output still gives its
  // instruction. The second argument of `copyText` is left undefined for the work of a service.
  const copy = () => {
    if (artifactPath && classifyArtifactPath(artifactPath) === 'image') return copyPicture(artifactPath)
    const output = liveText || result || text
    return copyText(output, serviceOf(task) === undefined ? output : undefined)
  }
  return (
    <>
      <CopyButton copy={copy} />
      {(status === 'running' || (status === 'draft' && !result)) && (
        <RegButton
          regId="taskDetail.abort-task"
          surface="taskDetail"
          className="button destructive"
          onClick={() => act(() => window.tavik.ai.cancel(id))}
        >
          ABORT TASK
        </RegButton>
      )}
      {status === 'error' && onRetry && (
        <RegButton
          regId="taskDetail.retry"
          surface="taskDetail"
          className="button"
          onClick={() => act(() => onRetry(task))}
        >
          ↻ RETRY
        </RegButton>
      )}
      {status === 'done' && onFlagIncorrect && !flagged && (
        <RegButton
          regId="taskDetail.flag"
          surface="taskDetail"
          className={`button ${styles.opener}`}
          aria-expanded={flagging}
          onClick={event => onFlagging(isOpenAfterPress(flagging, event))}
        >
          ⚑ FLAG
        </RegButton>
      )}
    </>
  )
}

/** A button that says when the text has been copied. With a long result, that takes a while. */
function CopyButton({ copy }: { copy(): Promise<void> }) {
  // Goes back to false two seconds after a copy; `setTimeout` passes the `false` on to
  // `setCopied`. The cleanup stops the timer if the button is removed before that.
  const [isCopied, setCopied] = useState(false)
  useEffect(() => {
    if (!isCopied) return
    const timer = setTimeout(setCopied, 2000, false)
    return () => clearTimeout(timer)
  }, [isCopied])
  // The label and the announcement wait for the copy to finish. If it rejects, neither of them
  // happens, so a failed copy isn't reported as done.
  const handleClick = async () => {
    await copy()
    setCopied(true)
    announce('Copied.')
  }
  return (
    <RegButton
      regId="taskDetail.copy-output"
      surface="taskDetail"
      className={`button ${styles.copy}`}
      onClick={handleClick}
    >
      {isCopied ? '✓ COPIED' : 'COPY OUTPUT'}
    </RegButton>
  )
}
