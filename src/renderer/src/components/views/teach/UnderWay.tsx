/*
 * Shows one piece of work in one of two forms, told apart by its `error`: the step with the time
 * since it started, or the reason for the failure, led by the module's number if there is one.
 * Both “Stop” and “Dismiss” make the same call with the work's id. If that call fails, its error
 * gets a line of its own, so the reason above stays readable.
 */
import type { EducationWork } from '../../../../../contract/index.ts'
import { ErrorLine, useAction } from '../../../../shared/index.ts'
import { Elapsed } from '../../controls/Elapsed.tsx'
import { WorkButton } from '../../controls/WorkButton.tsx'
import styles from './TeachView.module.css'

/** Shows what is being done and for how long, with a button that ends it. If it has failed, the reason. */
export function UnderWay({ work }: { work: EducationWork }) {
  const ending = useAction(() => window.tavik.education.endWork(work.id))
  return (
    <>
      <div className={styles.underWay} data-failed={Boolean(work.error) || undefined}>
        {work.error ? (
          <ErrorLine>{work.moduleOrder ? `Module ${work.moduleOrder}: ${work.error}` : work.error}</ErrorLine>
        ) : (
          <p className="second">
            {work.step} · <Elapsed since={work.startedAt} />
          </p>
        )}
        <WorkButton
          regId={`teach.end-work.${work.id}`}
          surface="teach"
          className="button small"
          underWay={ending.underWay}
          onClick={ending.run}
        >
          {work.error ? 'Dismiss' : 'Stop'}
        </WorkButton>
      </div>
      <ErrorLine>{ending.error}</ErrorLine>
    </>
  )
}
