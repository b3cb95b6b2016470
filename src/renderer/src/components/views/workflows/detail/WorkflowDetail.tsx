/*
 * Puts together the view of one open workflow: head, banners, canvas, and a side panel that shows
 * the trigger's settings, a step's settings or the runs. The selected id decides which of these
 * the panel shows, and canvas and panel both change it. The drawing and the live runs come from
 * two hooks; events of a run make the drawing load again. In a narrow window the panel can be
 * closed as well, and much of the code here keeps the keyboard focus on something that still
 * exists when panels change.
 */
import { type KeyboardEvent, useEffect, useMemo, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import type { Workflow } from '../../../../../../contract/index.ts'
import { triggerId } from '../../../../../../contract/lines.ts'
import { workflowTitle } from '../../../../../../contract/naming.ts'
import { ErrorLine } from '../../../../../shared/ErrorLine.tsx'
import { Icon } from '../../../../../shared/icons.tsx'
import { onControlWanted, RegButton } from '../../../../../shared/index.ts'
import { useMedia } from '../../../../lib/useMedia.ts'
import { passFocus } from '../../../controls/passFocus.ts'
import { roster } from '../../../records/roster.ts'
import { useRecords } from '../../../records/useRecords.ts'
import { Canvas } from '../canvas/Canvas.tsx'
import { runsAt, shownSteps } from '../runs/live.ts'
import { PendingCards } from '../runs/PendingCard.tsx'
import { RunPanel } from '../runs/RunPanel.tsx'
import { useLiveRuns } from '../runs/useLiveRuns.ts'
import { Stopped } from '../Stopped.tsx'
import { forgetSteps } from '../steps/edits.ts'
import { StepConfig } from '../steps/StepConfig.tsx'
import { TriggerConfig } from '../trigger/TriggerConfig.tsx'
import { DraftBanner } from './DraftBanner.tsx'
import { Head } from './Head.tsx'
import { StepsInFull } from './StepsInFull.tsx'
import { useDrawing } from './useDrawing.ts'
import styles from './WorkflowDetail.module.css'

interface WorkflowDetailProps {
  workflow: Workflow
  allWorkflows: readonly Workflow[]
  /** Whether the workflow has just been generated. Its steps are then arranged. */
  isNew: boolean
  onUpdated(workflow: Workflow): void
  onDeleted(): void
  onEnhance(seed: string): void
}

/** The open workflow with its drawing, its settings and its runs. */
export function WorkflowDetail(props: WorkflowDetailProps) {
  const { workflow, allWorkflows, isNew, onUpdated, onEnhance } = props
  // What remains in tools goes to the canvas and the step's settings, so both change the same
  // drawing.
  const { drawing, error, taken, load, ...tools } = useDrawing(workflow.id)
  // Until the drawing is there, the shared constant stands in. Its arrays are the same in each
  // render, where new literals would look like changes to whatever compares them.
  const { steps, edges } = drawing ?? NOTHING
  const onDeleted = () => {
    // The edits kept for the steps are dropped before the parent hears of it. Deleting from the
    // head and discarding from the banner both come through here.
    forgetSteps(steps.map(({ id }) => id))
    props.onDeleted()
  }
  const [selectedId, select] = useState<string | null>(null)
  const agents = useRecords().agents.value ?? NOTHING.agents

  const { live, answer, say } = useLiveRuns(workflow.id, event => {
    // Runs store in a step what they have created in a service, so the steps are read again.
    const writes = 'stepOrder' in event && steps.find(step => step.stepOrder === event.stepOrder)?.stepConfig
    // The end of a run always loads the steps again, the end of a step only if that step has a
    // config. A step is matched by its order, since that is what the event carries.
    if (event.type === 'runCompleted' || (event.type === 'stepCompleted' && writes)) void load()
  })
  const liveSteps = useMemo(() => shownSteps(live.runs), [live.runs])
  const waiting = useMemo(() => live.runs.flatMap(run => run.pending), [live.runs])

  /** Whether something was pressed or written in the trigger's settings since they were saved. */
  const isTriggerBegun = useRef(false)
  const noteUse = () => {
    // Assigned rather than only set to true: a click in a step's settings or in the runs makes it
    // false again. It is a ref because nothing drawn depends on it.
    isTriggerBegun.current = selectedId === triggerId(workflow.id)
  }
  const panel = useRef<HTMLElement>(null)
  const enter = (id: string) => {
    // The new panel has to be in the document before its first control can be looked up. Without
    // flushSync, the query would still find the controls of the previous panel.
    flushSync(() => select(id))
    panel.current?.querySelector<HTMLElement>('input, select, textarea, button')?.focus()
  }
  const leave = () => {
    // The focus goes back to the node on the canvas first. Once the selection is gone, the focused
    // control disappears with its panel, and the focus would be lost.
    document.querySelector<HTMLElement>(`.react-flow__node[data-id="${selectedId}"]`)?.focus()
    select(null)
  }
  // In a narrow window, the canvas has no room beside the panel.
  const isNarrow = useMedia('(width < 900px)')
  const [isPanelClosed, setPanelClosed] = useState(false)
  // A control that is wanted may be in the closed panel, where it isn't rendered, so the panel
  // opens for it. What onControlWanted returns serves as the effect's cleanup.
  useEffect(() => onControlWanted(() => setPanelClosed(false)), [])
  const showPanel = (isShown: boolean) => {
    // The buttons to open and to close the panel replace each other. The one that is to get the
    // focus exists only after this render.
    flushSync(() => setPanelClosed(!isShown))
    passFocus(`workflows.${isShown ? 'close' : 'open'}-panel`, null)
  }
  // A selection outweighs a closed panel: selecting a step on the bare canvas brings the panel
  // with its settings back.
  const isAlone = isNarrow && isPanelClosed && !selectedId
  const closePanel = () => {
    // The selection has to go as well, since the panel would stay open while there is one.
    if (selectedId) leave()
    showPanel(false)
  }
  // In a narrow window the button closes the whole panel; in a wide one, where the panel always
  // stays, it only leads from the settings back to the runs.
  const closing = isNarrow
    ? { regId: 'workflows.close-panel', label: 'Show only the canvas', onClick: closePanel }
    : { regId: 'workflows.close-settings', label: 'Back to the runs', onClick: leave }
  const handleKey = ({ key }: KeyboardEvent) => {
    // Works wherever the focus is within the panel. Without a selection the runs are shown, and
    // there is nothing to leave.
    if (key === 'Escape' && selectedId) leave()
  }

  // Undefined if nothing or the trigger is selected, and also once the selected step is no longer
  // in the drawing; the panel then falls back to the runs.
  const step = steps.find(({ id }) => id === selectedId)
  return (
    <section className={styles.detail} aria-label={workflowTitle(workflow)}>
      <Head
        workflow={workflow}
        steps={steps.length}
        isRunning={live.runs.some(run => !run.hasFailed)}
        onUpdated={onUpdated}
        onDeleted={onDeleted}
        onEnhance={onEnhance}
      />
      {workflow.status === 'draft' && (
        <DraftBanner
          workflow={workflow}
          steps={steps}
          allWorkflows={allWorkflows}
          onUpdated={saved => {
            say(null) // Why it couldn't run as a draft is over.
            // Settings would cover the button that runs it. Only those of a trigger that isn't saved yet stay.
            if (step || !isTriggerBegun.current) select(null)
            // In a narrow window the panel may be closed; it opens so that the runs are at hand
            // after saving.
            setPanelClosed(false)
            onUpdated(saved)
          }}
          onDeleted={onDeleted}
        />
      )}
      <Stopped explained workflowId={workflow.id} className={styles.banner} />
      <ErrorLine className={styles.error}>{error}</ErrorLine>
      <StepsInFull steps={steps} edges={edges} agents={agents} allWorkflows={allWorkflows} />
      <div className={styles.body} data-alone={isAlone || undefined}>
        {drawing ? (
          <Canvas
            {...tools}
            workflow={workflow}
            steps={steps}
            edges={edges}
            agents={agents}
            allWorkflows={allWorkflows}
            selectedId={selectedId}
            live={liveSteps}
            waiting={waiting}
            agentId={roster(agents).hired[0]?.id}
            arranged={isNew}
            onSelect={select}
            onEnter={enter}
            answer={answer}
          />
        ) : (
          <div />
        )}
        {isAlone ? (
          <RegButton
            regId="workflows.open-panel"
            surface="workflows"
            className={`button small ${styles.opener}`}
            onClick={() => showPanel(true)}
          >
            Runs
          </RegButton>
        ) : (
          <aside
            ref={panel}
            className={styles.panel}
            data-tvk-work-of={step?.agentId}
            onKeyDown={handleKey}
            onClick={noteUse}
            onChange={noteUse}
          >
            {selectedId === triggerId(workflow.id) ? (
              <TriggerConfig
                workflow={workflow}
                onUpdated={saved => {
                  // From now on, activating the draft leaves these settings for the runs, as
                  // nothing unsaved keeps them open.
                  isTriggerBegun.current = false
                  onUpdated(saved)
                }}
              />
            ) : step ? (
              <>
                <PendingCards
                  items={waiting.filter(item => item.stepOrder === step.stepOrder)}
                  waiting={waiting}
                  answer={answer}
                />
                <StepConfig
                  key={step.id}
                  step={step}
                  steps={steps}
                  edges={edges}
                  agents={agents}
                  allWorkflows={allWorkflows}
                  runs={runsAt(live.runs, step.stepOrder)}
                  isAtWork={live.runs.some(run => run.steps.get(step.stepOrder)?.status === 'running')}
                  tools={tools}
                  onDeleted={() => {
                    // The focus moves before the selection is cleared, while the panel that held
                    // it is still there.
                    passFocus('workflows.action', panel.current)
                    select(null)
                  }}
                />
              </>
            ) : (
              <RunPanel
                workflowId={workflow.id}
                live={live}
                waiting={waiting}
                steps={steps}
                taken={taken}
                answer={answer}
                say={say}
              />
            )}
            {(isNarrow || selectedId) && (
              <RegButton
                key={closing.regId}
                {...closing}
                surface="workflows"
                title={closing.label}
                className={`icon-button ${styles.close}`}
              >
                <Icon name="cross" size={16} />
              </RegButton>
            )}
          </aside>
        )}
      </div>
    </section>
  )
}

const NOTHING = { steps: [], edges: [], agents: [] } as const
