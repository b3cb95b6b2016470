import type { ModuleStanding } from '../../../../../contract/index.ts'
import { RegButton, RegField, useAction } from '../../../../shared/index.ts'
import { createValue } from '../../../lib/value.ts'
import { Course } from '../../chat/screenTask/Course.tsx'
import { runs } from '../../chat/screenTask/runs.ts'
import { ErrorLine } from '../../controls/ErrorLine.tsx'
import styles from './TeachView.module.css'

interface Practising {
  readonly targetApp: string
  readonly taskId?: string
}

/** By module run: the practice goes on behind other views. */
const practices = createValue<Readonly<Record<string, Practising>>>({})

/** Practice in a real application, which begins with the user's click and whose every step they approve. */
export function Practice({
  learner,
  module,
  runId,
}: {
  learner: string
  module: ModuleStanding
  runId: string
}) {
  const { targetApp, taskId } = practices.useValue()[runId] ?? { targetApp: '' }
  const change = (next: Practising) => practices.set({ ...practices.get(), [runId]: next })
  const run = runs.useRecord(taskId ?? null)
  const starting = useAction(async () => {
    if (!targetApp.trim()) return { ok: false, error: 'Name the application to practise in.' }
    const answer = await window.tavik.education.runTier3Practice(runId, targetApp.trim())
    if ('ok' in answer && answer.ok) change({ targetApp, taskId: answer.taskId })
    return answer
  })
  const stopping = useAction(() => window.tavik.computerUse.stop())

  return (
    <section className={styles.practice} aria-label="Practice in an application">
      <p className="second">
        {learner} can practise “{module.title}” in a real application. You approve every step, beside that
        application.
      </p>
      {taskId && !run?.end ? (
        <Course run={run} targetApp={targetApp} onStop={async () => void (await stopping.run())} />
      ) : (
        <div className={styles.notRun}>
          <RegField
            regId="teach.practice-app"
            surface="teach"
            label="Application to practise in"
            className="field small"
            placeholder="Application to practise in"
            value={targetApp}
            onChange={event => change({ targetApp: event.target.value })}
          />
          <RegButton
            regId="teach.approve-practice"
            surface="teach"
            className="button"
            disabled={starting.underWay}
            onClick={starting.run}
          >
            Approve & start
          </RegButton>
        </div>
      )}
      <ErrorLine>{starting.error ?? stopping.error}</ErrorLine>
    </section>
  )
}
