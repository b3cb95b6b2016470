import { common, createLowlight } from 'lowlight'
import type { ReactNode } from 'react'

const highlighter = createLowlight(common)

/** Lines that nobody reads, such as packed programs and data. Their colours would take seconds. */
const ENDLESS = /.{2000}/

/** Code in colours where its language is known; every other code as it is. */
export function highlighted(code: string, language: string): ReactNode {
  const name = language.toLowerCase()
  if (!highlighter.registered(name) || ENDLESS.test(code)) return code
  return highlighter.highlight(name, code).children.map(draw)
}

type Child = ReturnType<typeof highlighter.highlight>['children'][number]

function draw(node: Child, index: number): ReactNode {
  if (node.type === 'text') return node.value
  if (node.type !== 'element') return null
  const { className } = node.properties
  return (
    <span key={index} className={Array.isArray(className) ? className.join(' ') : undefined}>
      {node.children.map(draw)}
    </span>
  )
}
