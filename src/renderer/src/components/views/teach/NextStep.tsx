/*
 * Works out what the chosen module needs next and offers the actions for it: the three steps of a
 * module, practice, declaring it not run, and graduation. The parent resolves the typed number to
 * a module and passes both, while the status and attempts of that module's run are read here.
 * nextStep turns them into a sentence and a step, and the matching button is highlighted. Work
 * that is going on or a study that is running disables the steps, and a pending approval takes the
 * place of the sentence.
 */
import type { EducationWork, ModuleStanding } from '../../../../../contract/index.ts'
import {
  ErrorLine,
  getControl,
  RegButton,
  RegField,
  StateGlyph,
  useAction,
  useRequest,
} from '../../../../shared/index.ts'
import { createDrafts } from '../../../lib/value.ts'
import { counted } from '../../../lib/wording.ts'
import { useTaskChanges } from '../../work/work.ts'
import { Practice } from './Practice.tsx'
import { Study } from './Study.tsx'
import { nextStep, type Step } from './standing.ts'
import styles from './TeachView.module.css'
import { UnderWay } from './UnderWay.tsx'
import { untilBegun, useTeachingChanges } from './useTeaching.ts'

/**
 * The buttons appear in this order. The step is also part of each regId, and it is what the action
 * receives.
 */
const BUTTONS: readonly (readonly [Step, string])[] = [
  ['run-module', 'Run module'],
  ['run-scenarios', 'Run scenarios'],
  ['run-remediation', 'Run remediation'],
]

interface NextStepProps {
  curriculumId: string
  learner: string
  states: readonly ModuleStanding[]
  /**
   * Undefined when the typed number belongs to no module, for example while the field is empty.
   */
  current: ModuleStanding | undefined
  /** The number of the chosen module, as it was typed. */
  order: string
  /**
   * Gets the raw text of the field. The parent finds the module for it.
   */
  onOrder(order: string): void
  work: EducationWork | undefined
}

/** Says what comes next, with the buttons that begin it. */
export function NextStep({ curriculumId, learner, states, current, order, onOrder, work }: NextStepProps) {
  const { education } = window.tavik
  const runId = current?.runId
  const run = useRequest(async () => {
    // A module that hasn't been studied has no run. The null leaves status null and attempts empty
    // below.
    if (!runId) return null
    const [status, attempts] = await Promise.all([
      education.moduleRunStatus(runId),
      education.attempts(runId),
    ])
    return { status, attempts }
  }, [runId])
  useTeachingChanges(run.again)
  // The status also tells of paused tasks and pending decisions, so it is read again on task
  // changes too.
  useTaskChanges(run.again)
  const { status = null, attempts = [] } = run.value ?? {}
  // Counts the modules of the whole path, not just the chosen one. Graduation is highlighted at 0.
  const open = states.filter(({ terminal }) => !terminal).length
  // Null when all is settled, and undefined when the typed number has no module. In both cases no
  // step is highlighted.
  const next = open === 0 ? null : current && nextStep(learner, current, status, attempts)

  // The checks go from the general to the particular: each step needs a module, but the first one
  // needs no run, as it is what begins the study. The other two work on a run that exists, so
  // runId is tested after it.
  const act = useAction((step: Step) => {
    if (!current) return { ok: false, error: `There is no module ${order} on this path.` }
    if (step === 'run-module') return untilBegun(education.runModule(curriculumId, current.order))
    if (!runId) return { ok: false, error: `${learner} has to study “${current.title}” first.` }
    return untilBegun(
      step === 'run-scenarios' ? education.runScenarios(runId) : education.runRemediation(runId),
    )
  })
  // The button isn't disabled while modules are open. If the request is refused, the reason
  // appears below it.
  const graduating = useAction(() => education.graduate(curriculumId))

  // Work that has ended in an error doesn't block the buttons, so that the step can be tried
  // again.
  const isAtWork = work?.error === null
  // If the engine's status is unknown, the run doesn't count as being studied, even in the phase
  // “running”. Otherwise the buttons would stay disabled and the module couldn't be run again.
  const isStudying = status?.phase.kind === 'running' && status.engineRunStatus !== 'unknown'
  // One paused task or a pending decision is enough. This comes before the sentence of the next
  // step, because the study can't go on without the user.
  const asks = (status?.pausedTaskIds.length ?? 0) > 0 || status?.pendingDecision
  return (
    <div className={styles.next}>
      {work && <UnderWay work={work} />}
      {isAtWork ? null : asks || next?.isUsers ? (
        <RegButton
          regId="teach.waiting"
          surface="teach"
          className={styles.waiting}
          onClick={() => getControl('app.play-click-3.approvals')?.invoke()}
        >
          <StateGlyph state="waiting" />
          {asks ? 'This study waits for your approval of a step.' : next?.sentence}
        </RegButton>
      ) : (
        <p className="second">
          {open === 0 ? `All modules are settled. Next, ${learner} graduates.` : next?.sentence}
        </p>
      )}
      {isStudying && <Study run={status} />}
      <div className={styles.acts}>
        <span className={`field small ${styles.order}`}>
          Module
          <RegField
            regId="teach.module-order"
            surface="teach"
            label="Module"
            inputMode="numeric"
            value={order}
            onChange={event => onOrder(event.target.value)}
          />
        </span>
        {BUTTONS.map(([step, label]) => (
          <RegButton
            key={step}
            regId={`teach.${step}`}
            surface="teach"
            className={`button ${next?.step === step && !isAtWork ? 'primary' : ''}`}
            disabled={isAtWork || act.underWay || isStudying}
            onClick={() => act.run(step)}
          >
            {label}
          </RegButton>
        ))}
      </div>
      <ErrorLine>{act.error ?? run.error ?? status?.problem}</ErrorLine>
      {status && current?.practiceTier === 3 && !current.terminal && (
        <Practice learnerId={status.learner_agent_id} module={current} runId={status.id} />
      )}
      <NotRun curriculumId={curriculumId} current={current} disabled={isAtWork || isStudying} />
      <div className={styles.acts}>
        <RegButton
          regId="teach.graduate"
          surface="teach"
          className={`button ${open === 0 ? 'primary' : ''}`}
          disabled={graduating.underWay}
          onClick={graduating.run}
        >
          Graduate
        </RegButton>
        {open > 0 && (
          <p className="second">
            once {open === 1 ? 'the last module is' : `${counted(open, 'more module')} are`} settled
          </p>
        )}
      </div>
      <ErrorLine>{graduating.error}</ErrorLine>
    </div>
  )
}

const useReason = createDrafts()

interface NotRunProps {
  curriculumId: string
  current: ModuleStanding | undefined
  /**
   * Set while work or a study is going on. The reason can still be typed then.
   */
  disabled: boolean
}

/** Lets the user say why a module can't be run. It then counts as finished. */
function NotRun({ curriculumId, current, disabled }: NotRunProps) {
  // The key joins curriculum and module, so that a reason typed for module 2 doesn't turn up under
  // module 3.
  const [reason, setReason] = useReason(`${curriculumId} ${current?.order}`)
  // Both checks answer in the same form as the request, so that their errors appear in the same
  // line. A reason of spaces alone counts as empty.
  const declaring = useAction(async () => {
    if (!current) return { ok: false, error: 'Choose a module of this path.' }
    if (!reason.trim()) return { ok: false, error: 'Write why the module can’t be run.' }
    const answer = await window.tavik.education.declareModuleNotRun(
      curriculumId,
      current.order,
      reason.trim(),
    )
    // If the request throws, this isn't reached, and the text stays in the field for another try.
    setReason('')
    return answer
  })
  return (
    <>
      <div className={styles.notRun}>
        <RegField
          regId="teach.not-run-reason"
          surface="teach"
          label="Why the module can’t be run"
          className="field small"
          placeholder="Why the module can’t be run"
          value={reason}
          onChange={event => setReason(event.target.value)}
        />
        <RegButton
          regId="teach.declare-not-run"
          surface="teach"
          className="button"
          disabled={disabled || declaring.underWay}
          onClick={declaring.run}
        >
          Declare not run
        </RegButton>
      </div>
      <ErrorLine>{declaring.error}</ErrorLine>
    </>
  )
}
