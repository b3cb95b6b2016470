/*
 * Lets the user choose an application, begin a practice in it and follow its course. What was
 * chosen or begun is kept by run id in a store outside the component, and the course itself comes
 * from runs by task id. A practice that is under way but unknown to the store is matched to a
 * module by the title in its goal, and an effect then stores it. The start controls are shown
 * before a practice and again after its end.
 */
import { useEffect } from 'react'
import type { AppPermission, ModuleStanding } from '../../../../../contract/index.ts'
import { ErrorLine, RegButton, useAction } from '../../../../shared/index.ts'
import { isWindows } from '../../../lib/platform.ts'
import { createValue } from '../../../lib/value.ts'
import { Course } from '../../chat/screenTask/Course.tsx'
import { runs, usePracticeUnderWay } from '../../chat/screenTask/runs.ts'
import { HudSelect } from '../../controls/HudSelect.tsx'
import { useRecords } from '../../records/useRecords.ts'
import styles from './TeachView.module.css'

interface Practising {
  readonly targetApp: string
  /**
   * Missing while an application is chosen but nothing has begun.
   */
  readonly taskId?: string
  /** Whether it was found under way, so that it may belong to another subject's module of the same title. */
  readonly isFound?: boolean
}

/** By module run. A practice goes on while another view is shown. */
const practices = createValue<Readonly<Record<string, Practising>>>({})

/** What the main process finds an application by. Windows knows no bundle ids. */
const targetOf = ({ appId, bundleId }: AppPermission) => (isWindows() ? appId : bundleId)

interface PracticeProps {
  learnerId: string
  module: ModuleStanding
  runId: string
}

/** Practice in a real application. The user begins it with a click, and approves each step. */
export function Practice({ learnerId, module, runId }: PracticeProps) {
  const all = practices.useValue()
  const { targetApp, taskId } = all[runId] ?? { targetApp: '' }
  const underWay = usePracticeUnderWay(learnerId)
  // A task that was begun here is stored without isFound, which keeps modules of the same title
  // from claiming it. A found one stays open to them, since its goal can't tell them apart.
  const isKnown = Object.values(all).some(each => each.taskId === underWay?.taskId && !each.isFound)
  // The window may have been closed since it began. Its goal names its module.
  const own = !isKnown && underWay?.goal.includes(`"${module.title}"`) ? underWay : undefined
  useEffect(() => {
    // Once the task is stored, its id equals taskId and nothing more is written. Without this test
    // each write would lead to another.
    if (own && own.taskId !== taskId)
      practices.set({ ...practices.get(), [runId]: { ...own, isFound: true } })
  }, [own, taskId, runId])
  const agent = useRecords().agents.value?.find(({ id }) => id === learnerId)
  const learner = agent?.name ?? 'The agent'
  const apps = (agent?.appPermissions ?? []).filter(({ accessLevel }) => accessLevel !== 'none')
  // An application that is no longer permitted is shown by its id.
  const nameOf = (id: string) => apps.find(app => targetOf(app) === id)?.appName ?? id
  // Replaces the entry of this run and doesn't merge. Choosing an application after a practice has
  // ended thus drops its taskId, and its course disappears.
  const change = (next: Practising) => practices.set({ ...practices.get(), [runId]: next })
  const run = runs.useRecord(taskId ?? null)
  const starting = useAction(async () => {
    // This comes before the test for a chosen application, because with no permitted ones the list
    // offers nothing to choose.
    if (apps.length === 0) {
      return {
        ok: false,
        error: `Give ${learner} access to an application first: Settings → Agents → Edit → Apps.`,
      }
    }
    if (!targetApp) return { ok: false, error: 'Choose the application to practise in.' }
    const answer = await window.tavik.education.runTier3Practice(runId, targetApp)
    // The task is stored when the start has succeeded. After a refusal the entry stays as it was,
    // and the error is shown below.
    if ('ok' in answer && answer.ok) change({ targetApp, taskId: answer.taskId })
    return answer
  })
  // The call names no task. Its error shares the line with that of the start, which comes first.
  const stopping = useAction(() => window.tavik.computerUse.stop())

  return (
    <section className={styles.practice} aria-label="Practice in an application">
      <p className="second">
        {learner} can practise “{module.title}” in a real application. You approve every step, beside that
        application.
      </p>
      {taskId && (
        <Course run={run} targetApp={nameOf(targetApp)} onStop={async () => void (await stopping.run())} />
      )}
      {(!taskId || run?.end) && (
        <div className={styles.notRun}>
          <HudSelect
            regId="teach.practice-app"
            surface="teach"
            label="Application to practise in"
            value={targetApp}
            options={apps.map(app => ({ value: targetOf(app), label: app.appName }))}
            placeholder="Application"
            onChange={chosen => change({ targetApp: chosen })}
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
