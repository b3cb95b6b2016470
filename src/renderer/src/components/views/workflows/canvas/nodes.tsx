/*
 * Draws the content of the nodes that `buildNodes` describes. `NODE_TYPES` maps the `type` of a
 * node to its component, which gets everything it shows through `data`. A step shows either the
 * question that waits for the user or the state of its run, not both. The handles are where edges
 * are attached: they come in at the top and leave at the bottom.
 */
import { Handle, type NodeProps, Position } from '@xyflow/react'
import { memo } from 'react'
import type { Workflow } from '../../../../../../contract/index.ts'
import { Icon, type IconName } from '../../../../../shared/icons.tsx'
import type { LiveStep } from '../runs/live.ts'
import { Stopped } from '../Stopped.tsx'
import type { CrossWfNodeType, StepNodeType, TriggerNodeType } from './graph.ts'
import { NodeAnswers } from './NodeAnswers.tsx'
import styles from './nodes.module.css'

/**
 * The record covers the known types. The lookup below still falls back to the bolt, for a value
 * that isn't among them at run time.
 */
const TRIGGER_ICONS: Readonly<Record<Workflow['triggerType'], IconName>> = {
  manual: 'bolt',
  scheduled: 'calendar',
  workflow: 'link',
  external_event: 'mail',
}

/**
 * Has no handle for incoming edges, as a run begins here. The schedule is shown just for a
 * scheduled workflow.
 */
function TriggerNode({ data: { workflow } }: NodeProps<TriggerNodeType>) {
  return (
    <div className={styles.node} data-kind="trigger">
      <header className={`caption ${styles.kind}`}>Trigger</header>
      <span className={styles.trigger}>
        <Icon name={TRIGGER_ICONS[workflow.triggerType] ?? 'bolt'} size={16} />
        {workflow.triggerType}
      </span>
      {workflow.triggerType === 'scheduled' && <span className={styles.line}>{workflow.scheduleCron}</span>}
      <Stopped workflowId={workflow.id} className={styles.line} />
      <Handle type="source" position={Position.Bottom} />
    </div>
  )
}

type StepProps = NodeProps<StepNodeType>

/** The node of a step. It is drawn again when its content changes, but not when it is moved or measured. */
const StepNode = memo(DrawnStep, (one, other) => one.data === other.data && one.type === other.type)

/**
 * Reads nothing but `type` and `data`, since the `memo` above compares nothing else. Another prop
 * used here, such as `selected`, would be out of date until the data changes. While `pending` is
 * set, `NodeAnswers` takes the place of the status, and the output type is hidden. Its key is the
 * task, so the next question starts with a fresh component instead of the state of the last one.
 */
function DrawnStep({ type, data }: StepProps) {
  const { step, name, agentName, branches, startsAtOnce, live, pending, idEnd } = data
  const decides = type === 'decision'
  return (
    <div
      className={styles.node}
      data-kind={type}
      data-status={live?.status}
      data-waits={Boolean(live?.waitsFor) || undefined}
      style={progress(live)}
    >
      <Handle type="target" position={Position.Top} />
      <header className={`caption ${styles.kind}`}>
        {type}
        {!decides && step.storeToMemory && <Icon name="layers" size={16} />}
        {startsAtOnce && <span className={styles.start}>Starts at once</span>}
      </header>
      <strong className={styles.title} dir="auto" data-tvk-work-of={step.agentId}>
        {name}
      </strong>
      <span className={step.agentSuggested ? styles.suggested : styles.agent} dir="auto">
        {step.agentSuggested && '⚠ '}
        {agentName || 'Needs assignment'}
      </span>
      {!data.isConnected && <span className={styles.warning}>⚠ Not connected</span>}
      {step.capabilitySuggested && (
        <span className={styles.warning}>⚠ Platform action needs confirmation</span>
      )}
      {!decides && !pending && step.outputType !== 'None' && (
        <span className={styles.line}>{step.outputType}</span>
      )}
      {branches.length > 0 && (
        <span className={styles.branches}>
          {branches.map((label, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: labels can stand there twice
            <span key={index} className={styles.branch}>
              {label}
            </span>
          ))}
        </span>
      )}
      {pending ? (
        <NodeAnswers key={pending.taskId} item={pending} end={idEnd} agentId={step.agentId} />
      ) : (
        live && <Status live={live} />
      )}
      <Handle type="source" position={Position.Bottom} />
    </div>
  )
}

/**
 * A status without a word here isn't shown as text.
 */
const WORDS: Partial<Record<LiveStep['status'], string>> = {
  running: 'Running',
  waiting_join: 'Waiting',
  done: 'Done',
  skipped: 'Skipped',
  failed: 'Failed',
}

/**
 * A step with `waitsFor` says "Waiting", whatever its status is. The count of joined steps comes
 * before the mark: with `n` = 2 and `total` = 3 it reads "Waiting 2/3", and a mark is added only
 * if there is no count.
 */
function Status({ live: { status, joined, waitsFor, mark } }: { live: LiveStep }) {
  const word = WORDS[waitsFor ? 'waiting_join' : status]
  if (!word) return null
  const more = joined ? ` ${joined.n}/${joined.total}` : mark ? ` · ${mark}` : ''
  return <span className={`caption ${styles.status}`}>{word + more}</span>
}

/** How much of the ring is drawn around a step that waits for others. */
const progress = (live: LiveStep | undefined): React.CSSProperties | undefined =>
  live?.joined && { '--joined': `${Math.round((live.joined.n / live.joined.total) * 100)}%` }

/**
 * The counterpart of the trigger: edges end here, and none can leave. `bdi` keeps a name written
 * from right to left from changing the place of the arrow.
 */
function CrossWfNode({ data }: NodeProps<CrossWfNodeType>) {
  return (
    <div className={styles.other}>
      <Handle type="target" position={Position.Top} />
      <span className="caption">Triggers workflow</span>
      <span className={styles.title}>
        → <bdi>{data.workflowName}</bdi>
      </span>
    </div>
  )
}

/**
 * The keys have to match the `type` values set in `buildNodes`, where a step's `nodeType` is used
 * as it is. The object stands outside of any component so that it stays the same: the library
 * would take a new one for new node types and mount the nodes again.
 */
export const NODE_TYPES = {
  trigger: TriggerNode,
  action: StepNode,
  decision: StepNode,
  crossWf: CrossWfNode,
}

/**
 * Lets `progress` set its custom property without a cast, since React's own type knows no such
 * names. The property is a percentage as text: 2 of 3 gives `67%`.
 */
declare module 'react' {
  interface CSSProperties {
    '--joined'?: string
  }
}
