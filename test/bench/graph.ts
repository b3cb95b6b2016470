import { type Edge, type Node, ReactFlow, useEdgesState, useNodesState } from '@xyflow/react'
import { createElement } from 'react'
import { createRoot } from 'react-dom/client'

/**
 * Shows a graph with the library alone, in the size of the application's canvas. Answers a function that removes it.
 */
export function openBareGraph(): () => void {
  const place = document.body.appendChild(document.createElement('div'))
  place.id = 'bare-graph'
  place.style.cssText = 'position: fixed; left: 232px; top: 84px; width: 694px; height: 660px'
  const root = createRoot(place)
  root.render([
    createElement('style', { key: 'look' }, window.bareLook),
    createElement(BareGraph, { key: 'graph' }),
  ])
  return () => {
    root.unmount()
    place.remove()
  }
}

function BareGraph() {
  const [nodes, , onNodesChange] = useNodesState(window.bareNodes)
  const [edges, , onEdgesChange] = useEdgesState(window.bareEdges)
  return createElement(ReactFlow, { nodes, edges, onNodesChange, onEdgesChange, minZoom: 0.1, fitView: true })
}

declare global {
  interface Window {
    /** The library's own style sheet. */
    readonly bareLook: string
    readonly bareNodes: Node[]
    readonly bareEdges: Edge[]
    readonly bareGraph: { openBareGraph: typeof openBareGraph }
  }
}
