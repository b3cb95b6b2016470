/*
 * Shows one task record as a sheet in which a section appears only if the record has something for
 * it. `TaskDetailPanel` keeps the window and mounts `Detail` only while there is a task, so the
 * hooks in there can count on one. The sheet's own state is small: whether the flag question is
 * open, and the action at work with its error. The buttons and sections that get `act` share that
 * action, while the task itself comes in as a prop.
 */
import { useEffect, useState } from 'react'
import type { Task } from '../../../../../contract/index.ts'
import { inputOf, requestOf } from '../../../../../contract/tasks.ts'
import { ANYBODY, workOfTask } from '../../../../../contract/workOf.ts'
import { useAction } from '../../../../shared/index.ts'
import { Markdown } from '../../../../shared/markdown/Markdown.tsx'
import { inFull } from '../../../lib/wording.ts'
import { classifyArtifactPath } from '../../artifact/artifactPath.ts'
import { passFocus } from '../../controls/passFocus.ts'
import { Modal } from '../../layers/Modal.tsx'
import { SheetContent } from '../../layers/Sheet.tsx'
import { StepQuestion } from '../../work/StepQuestion.tsx'
import type { MediaOrder } from '../startMedia.ts'
import { placeInWorkflow } from '../stepOf.ts'
import { Answer } from './Answer.tsx'
import { DraftSection } from './DraftSection.tsx'
import { FlagReason } from './FlagReason.tsx'
import { cutOffOf, Marks, serviceOf } from './Marks.tsx'
import { MediaSection, SourcePicture, TextArtifact } from './MediaSection.tsx'
import { OutputSection } from './OutputSection.tsx'
import type { Act, TaskDetailProps } from './props.ts'
import { RelatedMemory } from './RelatedMemory.tsx'
import { Section } from './Section.tsx'
import { Sent } from './Sent.tsx'
import { TaskButtons } from './TaskButtons.tsx'
import styles from './TaskDetailPanel.module.css'
import { useLiveOutput } from './useLiveOutput.ts'

/** A task in a sheet over the window: its text, its result, and buttons for what can be done with it. */
export function TaskDetailPanel({ task, ...props }: TaskDetailProps) {
  // The key is the task's id, so another task gets a fresh `Detail`, without the open flag
  // question or the error of the one before. A newer record of the same task keeps both. With
  // `task` null the `Modal` stays mounted and is only told that it is closed.
  return (
    <Modal
      open={task !== null}
      label="Task"
      layer="sheet"
      width={480}
      backdropId="taskDetail.on-close"
      onClose={props.onClose}
    >
      {task && <Detail key={task.id} task={task} {...props} />}
    </Modal>
  )
}

/** Says why a task hasn't begun, never did, or isn't going on. Errors and results are shown elsewhere. */
function reasonOf({ status, error, text, waitsFor, meta }: Task): string | null {
  // A running task has a reason only while it waits for something. The section below is then
  // called "Waiting" instead of "Reason".
  if (status === 'running') return waitsFor ?? null
  // `meta.asks` is a question from a task that has already begun, hence "go on". The question
  // itself is shown under this sentence by `StepQuestion`.
  if (status === 'paused_approval') {
    return `${meta.asks ? 'It needs your approval to go on.' : 'It needs your approval to begin.'} Approve or skip it in Approvals.`
  }
  // Can be null, and then there is no section. The "Fault" section needs the status `error`, so
  // this text isn't shown twice.
  if (status === 'cancelled') return error
  return status === 'waiting_join' ? text : null
}

/**
 * `on` holds what is left of the props, which is the handlers. They are passed on whole to the
 * draft section and the buttons.
 */
function Detail({ task, agentName, C, ...on }: TaskDetailProps & { readonly task: Task }) {
  const { status, artifactPath, meta, createdAt } = task
  const step = placeInWorkflow(task)
  const input = inputOf(task)
  // The parameter `reason` of `onSubmit` below is a different one: what the user gives for the
  // flag.
  const reason = reasonOf(task)
  const live = useLiveOutput(task)
  // While a running task waits for something, it isn't shown as streaming. The text that came
  // before stays in `output`.
  const output = { ...live, isStreaming: live.isStreaming && !task.waitsFor }
  // If a service refuses, the error is also stored as the result. It is shown only once.
  const isOnlyFault = status === 'error' && task.error === task.result
  // The hook gets a function that runs whatever work it is handed, so a single `underWay` covers
  // every user of `act`. While a draft is being released, a press on another such button is
  // ignored too.
  const { run, underWay, error } = useAction((work: () => unknown) => work())
  // Ignores a second press while the first is at work. A double click would otherwise have two pictures made, and paid
  // for.
  const act: Act = work => (underWay ? undefined : run(work))
  const [flagging, setFlagging] = useState(false)
  const kind = classifyArtifactPath(artifactPath)
  // `meta` can belong to any kind of task. As `Partial`, each field of a media order may be
  // absent, so the sections below test for it first.
  const order = meta as Partial<MediaOrder>
  const created = createdAt ? inFull(createdAt) : ''

  // Buttons can vanish after they were pressed. The focus then goes to one of the others.
  useEffect(() => passFocus('taskDetail.copy-output', null))

  // `meta.changed` has three cases. Absent, there is no "Changed" section. Empty, the sheet says
  // that the task has only read, but not if `unanswered` is set, since then nobody knows. With
  // entries, each gets its own line. An action's error that equals `task.error` is left out at the
  // top. Input from outside goes through `Answer` and not `Markdown`.
  return (
    <SheetContent
      closeId="taskDetail.on-close-2"
      marks={<Marks task={task} C={C} />}
      title={requestOf(task)}
      workOf={workOfTask(task)}
      about={
        <>
          <bdi>{agentName.toUpperCase()}</bdi> · {created}
          {step && (
            <>
              {` · ${step.place}`}
              <bdi data-tvk-work-of={step.workOf}>{step.workflow}</bdi>
            </>
          )}
        </>
      }
      error={error === task.error ? null : error}
      onClose={on.onClose}
      question={
        flagging && (
          <FlagReason
            taskId={task.id}
            onSubmit={reason => act(() => on.onFlagIncorrect?.(task, reason))}
            onClose={() => setFlagging(false)}
          />
        )
      }
      buttons={
        <TaskButtons
          task={task}
          liveText={output.liveText}
          flagging={flagging}
          onFlagging={setFlagging}
          act={act}
          {...on}
        />
      }
    >
      {status === 'draft' && meta.outputType && (
        <DraftSection task={task} output={output} act={act} {...on} />
      )}
      {status !== 'draft' && kind !== 'image' && kind !== 'video' && !isOnlyFault && (
        <OutputSection {...output} cutOff={cutOffOf(task)} isAnswer={serviceOf(task) !== undefined} />
      )}
      {status === 'error' && task.error && (
        <Section title="Fault" colour="#FF3D00">
          <p className={styles.fault}>{task.error}</p>
        </Section>
      )}
      {status !== 'running' && meta.changed && (meta.changed.length > 0 || !meta.unanswered) && (
        <Section title="Changed">
          <p className={styles.why} dir="auto">
            {meta.changed.join('\n') || 'Nothing: it has only read.'}
          </p>
        </Section>
      )}
      {status !== 'running' && meta.unanswered && (
        <Section title="Not known">
          <p className={styles.unanswered}>{meta.unanswered}</p>
        </Section>
      )}
      <Sent {...task} />
      {reason && (
        <Section title={status === 'running' ? 'Waiting' : 'Reason'}>
          <p className={styles.why}>{reason}</p>
          {status === 'paused_approval' && meta.asks && (
            <StepQuestion question={meta.asks} taskId={task.id} surface="taskDetail" />
          )}
        </Section>
      )}
      {input && (
        <Section title="Input">
          <div data-tvk-work-of={ANYBODY}>
            {meta.step?.isFromOutside ? <Answer text={input} /> : <Markdown text={input} />}
          </div>
        </Section>
      )}
      {artifactPath && kind !== 'text' && <MediaSection path={artifactPath} kind={kind} act={act} />}
      {artifactPath && kind === 'text' && (
        <TextArtifact onClick={() => act(() => on.onPreviewArtifact(artifactPath))} />
      )}
      {order.prompt && (
        <Section title="Prompt">
          <p className={styles.prompt} dir="auto">
            {order.prompt}
          </p>
        </Section>
      )}
      {order.sourceImagePath && <SourcePicture path={order.sourceImagePath} />}
      <RelatedMemory task={task} />
    </SheetContent>
  )
}
