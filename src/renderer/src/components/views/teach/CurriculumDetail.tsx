import { useState } from 'react'
import type { EducationWork, ModuleStanding } from '../../../../../contract/index.ts'
import { StateGlyph } from '../../../../shared/icons.tsx'
import { getControl, RegButton, RegField, toggled, useAction, useRequest } from '../../../../shared/index.ts'
import { ErrorLine } from '../../controls/ErrorLine.tsx'
import { useTaskChanges } from '../../work/work.ts'
import { Answers } from './Answers.tsx'
import { lookOf, nextStep, type Step } from './nextStep.ts'
import styles from './TeachView.module.css'
import { UnderWay } from './UnderWay.tsx'
import { begun, useTeachingChanges } from './useTeaching.ts'

interface CurriculumDetailProps {
  curriculumId: string
  learner: string
  work: EducationWork | undefined
}

/** The modules of a subject, what the agent has shown in them, and what comes next. */
export function CurriculumDetail({ curriculumId, learner, work }: CurriculumDetailProps) {
  const read = useRequest(
    // As a whole it would count as a failure until nothing is left to do.
    async () => (await window.tavik.education.graduationPreconditions(curriculumId)).states,
    [curriculumId],
  )
  useTeachingChanges(read.again)
  const states = read.value ?? []
  const first = states.find(({ terminal }) => !terminal) ?? states.at(-1)
  /** As typed: the user is in the middle of it. */
  const [typed, setTyped] = useState<string | null>(null)
  const [opened, setOpened] = useState<number | null | undefined>()
  const current = typed === null ? first : states.find(({ order }) => order === Number(typed))
  const shown = opened === undefined ? current?.order : opened

  if (!read.value) return <ErrorLine className={styles.detail}>{read.error}</ErrorLine>
  return (
    <div className={styles.detail}>
      <ol className={styles.modules}>
        {states.map(standing => (
          <Module
            key={standing.order}
            standing={standing}
            isOpen={standing.order === shown}
            onOpen={isOpen => setOpened(isOpen ? standing.order : null)}
          />
        ))}
      </ol>
      <NextStep
        key={current?.runId}
        curriculumId={curriculumId}
        learner={learner}
        current={current}
        order={typed ?? String(current?.order ?? '')}
        onOrder={setTyped}
        work={work}
      />
    </div>
  )
}

interface ModuleProps {
  standing: ModuleStanding
  isOpen: boolean
  onOpen(isOpen: boolean): void
}

function Module({ standing, isOpen, onOpen }: ModuleProps) {
  const [glyph, word] = lookOf(standing)
  const { order, title, runId } = standing
  return (
    <li>
      <RegButton
        regId={`teach.module.${order}`}
        surface="teach"
        className={styles.module}
        aria-expanded={runId ? isOpen : undefined}
        disabled={!runId}
        onClick={event => onOpen(toggled(isOpen, event))}
      >
        <StateGlyph state={glyph} />
        <span className="value">{order}</span>
        <span dir="auto">{title}</span>
        <span className={`caption ${styles.word}`} data-state={glyph}>
          {word}
        </span>
      </RegButton>
      {isOpen && runId && <Answers runId={runId} />}
    </li>
  )
}

interface NextStepProps extends CurriculumDetailProps {
  current: ModuleStanding | undefined
  order: string
  onOrder(order: string): void
}

const BUTTONS: readonly (readonly [Step, string])[] = [
  ['run-module', 'Run module'],
  ['run-scenarios', 'Run scenarios'],
]

function NextStep({ curriculumId, learner, current, order, onOrder, work }: NextStepProps) {
  const runId = current?.runId
  const run = useRequest(async () => {
    if (!runId) return null
    const { education } = window.tavik
    const [status, attempts] = await Promise.all([
      education.moduleRunStatus(runId),
      education.attempts(runId),
    ])
    return { status, attempts }
  }, [runId])
  useTeachingChanges(run.again)
  useTaskChanges(run.again)
  const { status = null, attempts = [] } = run.value ?? {}
  const next = current && nextStep(learner, current, status, attempts)

  const act = useAction((step: Step) => {
    const { education } = window.tavik
    if (!current) return { ok: false, error: `There is no module ${order} on this path.` }
    if (step === 'run-module') return begun(education.runModule(curriculumId, current.order))
    if (!runId) return { ok: false, error: `${learner} has to study “${current.title}” first.` }
    return begun(education.runScenarios(runId))
  })

  const isAtWork = work?.error === null
  const isStudying = status?.engineRunStatus === 'running' || status?.engineRunStatus === 'paused'
  const waits = (status?.pausedTaskIds.length ?? 0) > 0 || status?.pendingDecision
  return (
    <div className={styles.next}>
      {work ? (
        <UnderWay work={work} />
      ) : waits ? (
        <RegButton
          regId="teach.waiting"
          surface="teach"
          className={styles.waiting}
          onClick={() => getControl('app.play-click-3.approvals')?.invoke()}
        >
          <StateGlyph state="waiting" />
          This study waits for your approval of a step.
        </RegButton>
      ) : (
        <p className="second">{next?.sentence}</p>
      )}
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
    </div>
  )
}
