/*
 * Warns that runs under way still do steps which have been deleted from the workflow, and offers
 * to cancel those runs. It requests the runs, keeps those with deleted steps, and builds both the
 * sentence and the cancelling from that same list. Without such a run it draws nothing.
 */
import type { RunUnderWay } from '../../../../../../contract/index.ts'
import { ErrorLine } from '../../../../../shared/ErrorLine.tsx'
import { useAction, useRequest } from '../../../../../shared/index.ts'
import { counted } from '../../../../lib/wording.ts'
import { Btn } from '../form/Btn.tsx'
import { startedBy } from './origin.ts'
import styles from './RunPanel.module.css'

interface DeletedStepsProps {
  workflowId: string
  /** Another one when a step may have gone, or a run has ended. */
  change: string
}

const NONE: readonly RunUnderWay[] = []

/** A run does its steps as they were when it began, also those that its user has deleted since. */
export function DeletedSteps({ workflowId, change }: DeletedStepsProps) {
  // `change` isn't used by the request itself. It is listed only so that another value makes the
  // list be read again.
  const { value: runs = NONE } = useRequest(
    () => window.tavik.workflows.listUnderWay(workflowId),
    [workflowId, change],
  )
  const concerned = runs.filter(({ deletedSteps }) => deletedSteps.length > 0)
  // The cancellations start together. If one fails, the others aren't called back, and the error
  // appears below the button.
  const cancelling = useAction(() =>
    Promise.all(concerned.map(({ id }) => window.tavik.workflows.cancelRun(id))),
  )
  const [first] = concerned
  if (!first) return null
  const isOne = concerned.length === 1
  // A set, since several runs can hold the same deleted step: two runs with “Draft” name it once,
  // and the sentence ends in “it”.
  const names = new Set(concerned.flatMap(({ deletedSteps }) => deletedSteps.map(name => `“${name}”`)))
  return (
    <div className={styles.card} role="status">
      <span>
        {isOne
          ? `A run under way (${startedBy(first)}) still does`
          : `${counted(concerned.length, 'run')} under way still do`}{' '}
        {[...names].join(', ')}, though you have deleted {names.size === 1 ? 'it' : 'them'}.
      </span>
      <div className={styles.buttons}>
        <Btn
          regId="workflows.cancel-runs"
          variant="danger"
          disabled={cancelling.underWay}
          onClick={cancelling.run}
        >
          {isOne ? 'Cancel this run' : 'Cancel these runs'}
        </Btn>
      </div>
      <ErrorLine>{cancelling.error}</ErrorLine>
    </div>
  )
}
