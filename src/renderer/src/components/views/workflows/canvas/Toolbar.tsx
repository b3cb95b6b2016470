/*
 * Draws two panels of buttons over the canvas and keeps the graph in sight. The buttons act on the
 * view through `useReactFlow`, while changes to steps go through `addStep` and `updateSteps`,
 * whose outcome is handed back to the button. Two effects need no click: one lays out the graph on
 * mounting if `arranged` is set, the other fits the graph again when the canvas changes its size.
 */
import { Panel, useReactFlow } from '@xyflow/react'
import { memo, useEffect, useRef } from 'react'
import { Icon } from '../../../../../shared/icons.tsx'
import { RegButton, useLatest } from '../../../../../shared/index.ts'
import type { DrawingTools } from '../detail/useDrawing.ts'
import styles from './Canvas.module.css'
import type { Graph } from './graph.ts'
import { computeLayeredLayout, type Place } from './layout.ts'

/** Nothing lies under the buttons for the zoom, nor under the tools where these are at the bottom. */
export const FIT = { padding: { x: 24, top: 24, bottom: 48, left: 56 }, maxZoom: 1 }
/**
 * At this zoom, the resize effect below fits the graph again even if it wasn't seen as a whole
 * before.
 */
export const MIN_ZOOM = 0.1

interface ToolbarProps extends Pick<Graph, 'steps' | 'edges'>, Pick<DrawingTools, 'addStep' | 'updateSteps'> {
  agentId: string | undefined
  arranged: boolean
}

/** The buttons for adding steps and for changing the view. They aren't drawn again during a drag. */
export const Toolbar = memo(DrawnToolbar)

function DrawnToolbar({ steps, edges, agentId, arranged, addStep, updateSteps }: ToolbarProps) {
  const view = useReactFlow()
  // Leads to the canvas element: `closest` finds the `.react-flow` around the panel, so the
  // toolbar has to be drawn inside of it.
  const tools = useRef<HTMLDivElement>(null)

  const add = (nodeType: 'action' | 'decision') => async () => {
    const { innerWidth, innerHeight } = window
    const middle = view.screenToFlowPosition({ x: innerWidth / 2, y: innerHeight / 2 })
    const outcome = await addStep({ ...middle, agentId, nodeType })
    // The new step may lie outside of the window, so everything is then fitted into it.
    if (outcome.ok && outcome.answer && !isSeen(outcome.answer)) setTimeout(() => view.fitView(FIT), 50)
    return outcome
  }
  // Whether a node at this place lies wholly within the canvas. The canvas is measured in screen
  // pixels and a place without zoom, so its size is divided by the zoom: 800 pixels at zoom 0.5
  // show a width of 1600. Without a canvas, the answer is yes, and the view stays as it is.
  function isSeen({ x, y }: Place): boolean {
    const canvas = tools.current?.closest('.react-flow')?.getBoundingClientRect()
    if (!canvas) return true
    const { x: left, y: top } = view.screenToFlowPosition({ x: canvas.left, y: canvas.top })
    const zoom = view.getZoom()
    const shown = { x: left, y: top, width: canvas.width / zoom, height: canvas.height / zoom }
    return view.isNodeIntersecting({ x, y, width: 196, height: 100 }, shown, false)
  }
  async function arrange() {
    const places = computeLayeredLayout(steps, edges)
    const outcome = await updateSteps(
      new Map([...places].map(([id, { x, y }]) => [id, { canvasX: x, canvasY: y }])),
    )
    // The delay lets the moved nodes be drawn first. The view is fitted whatever the outcome is.
    setTimeout(() => view.fitView({ ...FIT, duration: 300 }), 50)
    return outcome
  }

  // `void` drops the promise, since an effect may return nothing but a cleanup function.
  const arrangeAtFirst = useLatest(() => void (arranged && arrange()))
  useEffect(() => arrangeAtFirst.current(), [arrangeAtFirst])

  // In a window of another size, a graph that was seen as a whole still is. With large text, the panel leaves hardly any
  // room: when there is more again, the graph is fitted into it, too.
  useEffect(() => {
    const canvas = tools.current?.closest('.react-flow')
    if (!canvas) return
    // The observer reports once as soon as it starts. With a size of zero, no graph counts as
    // whole then, so that first call mostly just records the real size.
    let before = { width: 0, height: 0 }
    const observer = new ResizeObserver(() => {
      const { x, y, zoom } = view.getViewport()
      const graph = view.getNodesBounds(view.getNodes())
      const left = x + graph.x * zoom
      const top = y + graph.y * zoom
      // Compares the graph with the size before the change. With x = 50, zoom 0.5 and a graph from
      // 100 to 1100, it spans 100 to 600 on the screen, which is whole in a canvas that was 800
      // wide.
      const wasWhole =
        Math.min(left, top) >= 0 &&
        left + graph.width * zoom <= before.width &&
        top + graph.height * zoom <= before.height
      // Has to follow the comparison above, which still needs the old size.
      before = { width: canvas.clientWidth, height: canvas.clientHeight }
      if (wasWhole || zoom <= MIN_ZOOM) setTimeout(() => view.fitView(FIT), 50)
    })
    observer.observe(canvas)
    return () => observer.disconnect()
  }, [view])

  const tool = { surface: 'workflows', className: `button small bare ${styles.tool}` }
  const looks = { surface: 'workflows', className: 'icon-button' }
  return (
    <>
      <Panel ref={tools} position="top-left" className={styles.tools}>
        <span className="caption">Add node</span>
        <RegButton {...tool} regId="workflows.action" data-kind="action" onClick={add('action')}>
          + Action
        </RegButton>
        <RegButton {...tool} regId="workflows.decision" data-kind="decision" onClick={add('decision')}>
          + Decision
        </RegButton>
        <span className="caption">Layout</span>
        <RegButton
          {...tool}
          regId="workflows.auto-layout"
          title="Auto-layout — recomputes and persists node positions"
          onClick={arrange}
        >
          ✦ Auto-layout
        </RegButton>
      </Panel>
      <Panel position="bottom-left" className={styles.zoom}>
        <RegButton {...looks} regId="workflows.zoom-in" label="Zoom in" onClick={() => view.zoomIn()}>
          <Icon name="plus" size={16} />
        </RegButton>
        <RegButton {...looks} regId="workflows.zoom-out" label="Zoom out" onClick={() => view.zoomOut()}>
          <Icon name="minus" size={16} />
        </RegButton>
        <RegButton {...looks} regId="workflows.fit-view" label="Show all" onClick={() => view.fitView(FIT)}>
          <Icon name="fit" size={16} />
        </RegButton>
      </Panel>
    </>
  )
}
