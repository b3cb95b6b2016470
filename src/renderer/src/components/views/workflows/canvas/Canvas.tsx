import '@xyflow/react/dist/base.css'
import {
  Background,
  BaseEdge,
  BezierEdge,
  type Connection,
  type Edge,
  type EdgeChangeset,
  type EdgeProps,
  type NodeChangeset,
  ReactFlow,
  SmoothStepEdge,
} from '@xyflow/react'
import { type KeyboardEvent, type MouseEvent, startTransition, useEffect, useRef, useState } from 'react'
import type { StepPatch } from '../../../../../../contract/index.ts'
import { isStrayClick, useLatest } from '../../../../../shared/index.ts'
import type { DrawingTools, Outcome } from '../detail/useDrawing.ts'
import { BranchLabel } from './BranchLabel.tsx'
import styles from './Canvas.module.css'
import { type NodeCommand, type NodeTools, WorkflowLiveContext } from './context.ts'
import { useNodeControls } from './controls.ts'
import { type CanvasNode, type Graph, workflowOfNode } from './graph.ts'
import { NODE_TYPES } from './nodes.tsx'
import { FIT, MIN_ZOOM, Toolbar } from './Toolbar.tsx'
import { useShownGraph } from './useShownGraph.ts'

interface CanvasProps
  extends Graph,
    Pick<DrawingTools, 'addStep' | 'updateSteps' | 'connect' | 'disconnect'> {
  /** The agent for new steps. */
  agentId: string | undefined
  /** Whether the steps are arranged as soon as they are drawn. */
  arranged: boolean
  onSelect(nodeId: string | null): void
  /** Called when a node is to be selected, and the focus should go to its settings. */
  onEnter(nodeId: string): void
  answer: NodeTools['answer']
}

const DONE = { ok: true } as const

/** The workflow as a graph. The user can look at it and change it. */
export function Canvas(props: CanvasProps) {
  const { workflow, steps, edges, selectedId, onSelect, onEnter, updateSteps, disconnect, answer } = props
  const { nodes, setNodes, ways, setWays } = useShownGraph(props)
  /** A new connection from a decision, until the user has given it a label. */
  const [unlabelled, setUnlabelled] = useState<Connection | null>(null)

  const toggle = (id: string) => onSelect(id === selectedId ? null : id)

  function connect({ source, target }: Connection, branchLabel: string | null = null) {
    const toWorkflowId = workflowOfNode(target) ?? null
    const ends = { fromStepId: source, toStepId: toWorkflowId ? null : target, toWorkflowId }
    return props.connect([], [{ id: crypto.randomUUID(), ...ends, branchLabel, inOrder: false }])
  }

  function begin(connection: Connection): Promise<Outcome> | Outcome {
    const decides = steps.find(step => step.id === connection.source)?.nodeType === 'decision'
    if (!decides) return connect(connection)
    setUnlabelled(connection)
    return DONE
  }

  function command(id: string, { move, connectTo, disconnectFrom, select }: NodeCommand) {
    if (move) return updateSteps(new Map([[id, { canvasX: Number(move.x), canvasY: Number(move.y) }]]))
    if (connectTo) return begin({ source: id, target: connectTo, sourceHandle: null, targetHandle: null })
    if (disconnectFrom) {
      const edge = edges.find(each => each.fromStepId === id && each.toStepId === disconnectFrom)
      return edge ? disconnect([edge]) : { ok: false, error: 'These steps are not connected.' }
    }
    if (select) onSelect(id)
    else toggle(id)
    return DONE
  }

  function readState(id: string) {
    const node = nodes.find(each => each.id === id)
    if (!node) return { present: false }
    const state = { present: true, selected: id === selectedId }
    if (node.type === 'trigger') return state
    const { x, y } = node.position
    const edgesTo = edges.filter(each => each.fromStepId === id).map(each => each.toStepId)
    return { ...state, x: Math.round(x), y: Math.round(y), edgesTo }
  }

  const canvas = useRef<HTMLDivElement>(null)
  useEffect(() => {
    // The ring around a step that waits moves only for some seconds, since each frame takes processor time without a
    // graphics card. It moves again when the user comes back.
    const moveAgain = () => {
      const resting = canvas.current?.getAnimations({ subtree: true }) ?? []
      for (const animation of resting) if (animation.playState === 'finished') animation.play()
    }
    window.addEventListener('focus', moveAgain)
    return () => window.removeEventListener('focus', moveAgain)
  }, [])

  const tools = useLatest<NodeTools>({ command, readState, answer })
  useNodeControls(workflow.id, steps, tools)

  const acts = useLatest({
    begin,
    toggle,
    leave: () => onSelect(null),
    remove: (gone: readonly Edge[]) =>
      disconnect(edges.filter(edge => gone.some(({ id }) => id === edge.id))),
    move: (places: ReadonlyMap<string, StepPatch>) => updateSteps(places),
    press(id: string, key: string): boolean {
      if (key === 'Enter') onEnter(id)
      else if (key === ' ') toggle(id)
      else if (key === 'Escape' && id === selectedId) onSelect(null)
      else return false
      return true
    },
  })
  // These functions are created only once. With a new one, the library would draw every node again at each step of a
  // drag.
  const [handlers] = useState(() => ({
    onNodesChange(changes: NodeChangeset<CanvasNode>) {
      // The selection isn't left to the library, since the page decides about it.
      for (const change of changes.getByType('select')) changes.remove(change)
      setNodes(shown => changes.applyTo(shown))
      const moved = changes
        .getByType('position')
        .flatMap(({ id, position, dragging }): [string, StepPatch][] =>
          position && !dragging ? [[id, { canvasX: position.x, canvasY: position.y }]] : [],
        )
      // The node has been moved already, so the rest of the page can follow a moment later.
      if (moved.length > 0) startTransition(() => void acts.current.move(new Map(moved)))
    },
    onEdgesChange(changes: EdgeChangeset<Edge>) {
      // The library doesn't remove connections. They vanish when the workflow no longer has them.
      for (const change of changes.getByType('remove')) changes.remove(change)
      setWays(shown => changes.applyTo(shown))
    },
    onConnect: (connection: Connection) => void acts.current.begin(connection),
    onEdgesDelete: (gone: readonly Edge[]) => void acts.current.remove(gone),
    onNodeClick: (event: MouseEvent, { id }: CanvasNode) =>
      void (isStrayClick(id, event) || acts.current.toggle(id)),
    onPaneClick: () => acts.current.leave(),
    onKeyDown(event: KeyboardEvent) {
      const { target, key, repeat } = event
      const id = target instanceof HTMLElement && target.matches('.react-flow__node') && target.dataset.id
      if (id && !repeat && acts.current.press(id, key)) event.preventDefault()
    },
  }))

  return (
    <div ref={canvas} className={styles.canvas}>
      <WorkflowLiveContext value={tools}>
        <ReactFlow
          {...handlers}
          nodes={nodes}
          edges={ways}
          nodeTypes={NODE_TYPES}
          edgeTypes={EDGE_TYPES}
          selectNodesOnDrag={false}
          selectionKeyCode={null}
          multiSelectionKeyCode={null}
          deleteKeyCode={REMOVE}
          minZoom={MIN_ZOOM}
          fitView
          fitViewOptions={FIT}
          ariaLabelConfig={SPOKEN}
        >
          <Background gap={24} size={1} color="var(--text-dimmer)" />
          <Toolbar
            steps={steps}
            edges={edges}
            agentId={props.agentId}
            arranged={props.arranged}
            addStep={props.addStep}
            updateSteps={updateSteps}
          />
        </ReactFlow>
      </WorkflowLiveContext>
      <BranchLabel
        open={unlabelled !== null}
        onConnect={async label => {
          const outcome = unlabelled ? await connect(unlabelled, label) : DONE
          if (outcome.ok) setUnlabelled(null)
          return outcome
        }}
        onClose={() => setUnlabelled(null)}
      />
    </div>
  )
}

/** A line that passes the steps in its way at `x`. It bends in the room between two rows. */
function Bow({ x, sourceX, sourceY, targetX, targetY, ...way }: EdgeProps & { x: number }) {
  const { id, label, style, markerEnd, interactionWidth } = way
  const room = targetY > sourceY ? 70 : 0
  const [top, bottom] = [sourceY + room, targetY - room]
  const bend = room ? -50 : 50
  const path =
    `M${sourceX},${sourceY} C${sourceX},${sourceY + 50} ${x},${top + bend} ${x},${top} ` +
    `L${x},${bottom} C${x},${bottom - bend} ${targetX},${targetY - 50} ${targetX},${targetY}`
  const shown = { id, label, style, markerEnd, interactionWidth }
  return <BaseEdge {...shown} path={path} labelX={x} labelY={(top + bottom) / 2} />
}

const EDGE_TYPES = {
  /** A curve to a step beside this one, or above it, would run through both. */
  default: ({ selected, label, ...rest }: EdgeProps) => {
    const way = {
      ...rest,
      label: selected ? [label, 'Delete removes it'].filter(Boolean).join(' · ') : label,
    }
    if (typeof way.data?.x === 'number') return <Bow {...way} x={way.data.x} />
    return way.targetY > way.sourceY ? <BezierEdge {...way} /> : <SmoothStepEdge {...way} />
  },
}

/** On a Mac, the key that is called Delete is the one that goes back. */
const REMOVE = ['Delete', 'Backspace']

const SPOKEN = {
  'node.a11yDescription.default':
    'Press Enter for its settings, or Space to select it: the arrow keys then move it, and Escape leaves it.',
  'edge.a11yDescription.default': 'Press Enter to select this connection, then Delete to remove it.',
}
