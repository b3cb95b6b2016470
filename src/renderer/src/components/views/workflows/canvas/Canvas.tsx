import '@xyflow/react/dist/base.css'
import {
  Background,
  type Connection,
  type Edge,
  type EdgeChangeset,
  type NodeChangeset,
  ReactFlow,
} from '@xyflow/react'
import { type KeyboardEvent, useCallback, useLayoutEffect, useMemo, useState } from 'react'
import type { StepPatch } from '../../../../../../contract/index.ts'
import { isStrayClick, useLatest } from '../../../../../shared/index.ts'
import type { DrawingTools, Outcome } from '../detail/useDrawing.ts'
import { BranchLabel } from './BranchLabel.tsx'
import styles from './Canvas.module.css'
import { type NodeCommand, type NodeTools, WorkflowLiveContext } from './context.ts'
import { buildEdges, buildNodes, type CanvasNode, type Graph, workflowOfNode } from './graph.ts'
import { NODE_TYPES } from './nodes.tsx'
import { FIT, Toolbar } from './Toolbar.tsx'

interface CanvasProps extends Graph, Pick<DrawingTools, 'addStep' | 'updateSteps' | 'replaceEdges'> {
  /** Who gets a new step. */
  agentId: string | undefined
  /** Lays the steps out as soon as they are drawn. */
  arranged: boolean
  onSelect(nodeId: string | null): void
  /** Selects it, and goes on in its settings. */
  onEnter(nodeId: string): void
  answer: NodeTools['answer']
}

const DONE = { ok: true } as const

/** The workflow as a graph, to look at and to draw. */
export function Canvas(props: CanvasProps) {
  const { workflow, steps, edges, agents, allWorkflows, selectedId, live, waiting } = props
  const { onSelect, updateSteps, replaceEdges, answer } = props
  const built = useMemo(
    () => buildNodes({ workflow, steps, edges, agents, allWorkflows, selectedId, live, waiting }),
    [workflow, steps, edges, agents, allWorkflows, selectedId, live, waiting],
  )
  const [nodes, setNodes] = useState(built)
  useLayoutEffect(() => setNodes(shown => merge(built, shown)), [built])

  const [selectedEdge, selectEdge] = useState<string | null>(null)
  const ways = useMemo(() => buildEdges({ workflow, steps, edges }), [workflow, steps, edges])
  const shownWays = useMemo(
    () => ways.map(way => (way.id === selectedEdge ? { ...way, selected: true } : way)),
    [ways, selectedEdge],
  )

  /** A connection from a decision, until its label is known. */
  const [unlabelled, setUnlabelled] = useState<Connection | null>(null)

  const toggle = (id: string) => onSelect(id === selectedId ? null : id)

  function connect(
    { source, target }: Pick<Connection, 'source' | 'target'>,
    branchLabel: string | null = null,
  ) {
    const toWorkflowId = workflowOfNode(target) ?? null
    const edge = { fromStepId: source, toStepId: toWorkflowId ? null : target, toWorkflowId, branchLabel }
    const isThere = edges.some(
      each =>
        each.fromStepId === source &&
        each.toStepId === edge.toStepId &&
        each.toWorkflowId === toWorkflowId &&
        (each.branchLabel || null) === branchLabel,
    )
    return isThere ? DONE : replaceEdges([], [edge])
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
      return edge ? replaceEdges([edge], []) : { ok: false, error: 'These steps are not connected.' }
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

  const tools = useLatest<NodeTools>({ workflowId: workflow.id, command, readState, answer })

  const latestUpdate = useLatest(updateSteps)
  const changeNodes = useCallback(
    (changes: NodeChangeset<CanvasNode>) => {
      // What is selected is ours to say.
      for (const change of changes.getByType('select')) changes.remove(change)
      setNodes(shown => changes.applyTo(shown))
      const moved = changes
        .getByType('position')
        .flatMap(({ id, position, dragging }): [string, StepPatch][] =>
          position && !dragging ? [[id, { canvasX: position.x, canvasY: position.y }]] : [],
        )
      if (moved.length > 0) void latestUpdate.current(new Map(moved))
    },
    [latestUpdate],
  )
  const changeEdges = useCallback((changes: EdgeChangeset<Edge>) => {
    for (const { id, selected } of changes.getByType('select')) {
      selectEdge(last => (selected ? id : last === id ? null : last))
    }
  }, [])

  const pressed = (event: KeyboardEvent) => {
    const { target, key } = event
    const id = target instanceof HTMLElement && target.matches('.react-flow__node') && target.dataset.id
    if (!id || event.repeat) return
    if (key === 'Enter') props.onEnter(id)
    else if (key === ' ') toggle(id)
    else if (key === 'Escape' && id === selectedId) onSelect(null)
    else return
    event.preventDefault()
  }

  return (
    <div className={styles.canvas}>
      <WorkflowLiveContext value={tools}>
        <ReactFlow
          nodes={nodes}
          edges={shownWays}
          nodeTypes={NODE_TYPES}
          onNodesChange={changeNodes}
          onEdgesChange={changeEdges}
          onConnect={begin}
          onEdgesDelete={gone =>
            replaceEdges(
              edges.filter(edge => gone.some(({ id }) => id === edge.id)),
              [],
            )
          }
          onNodeClick={(event, { id }) => isStrayClick(id, event) || toggle(id)}
          onPaneClick={() => onSelect(null)}
          onKeyDown={pressed}
          selectNodesOnDrag={false}
          selectionKeyCode={null}
          multiSelectionKeyCode={null}
          deleteKeyCode="Delete"
          minZoom={0.1}
          fitView
          fitViewOptions={FIT}
          ariaLabelConfig={SPOKEN}
        >
          <Background gap={24} size={1} color="var(--text-dimmer)" />
          <Toolbar {...props} />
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

const SPOKEN = {
  'node.a11yDescription.default':
    'Press Enter for its settings, or Space to select it: the arrow keys then move it, and Escape leaves it.',
  'edge.a11yDescription.default': 'Press Enter to select this connection, then Delete to remove it.',
}

/** The nodes as they are now. One that has not changed stays the same, and one that is being dragged stays in the hand. */
function merge(built: readonly CanvasNode[], shown: readonly CanvasNode[]): CanvasNode[] {
  const before = new Map(shown.map(node => [node.id, node]))
  return built.map(node => {
    const last = before.get(node.id)
    if (!last || last.type !== node.type) return node
    const { x, y } = last.dragging ? last.position : node.position
    const isSame =
      x === last.position.x &&
      y === last.position.y &&
      last.selected === node.selected &&
      Object.entries(node.data).every(([key, value]) => value === Reflect.get(last.data, key))
    return isSame ? last : ({ ...last, ...node, position: { x, y } } as CanvasNode)
  })
}
