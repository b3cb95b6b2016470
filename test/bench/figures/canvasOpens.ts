import { appWithManySteps } from '../canvas.ts'
import type { Figure } from '../figure.ts'

export default {
  name: 'Opening a workflow of 200 steps, against as many nodes in the bare graph library',
  limit: 1.5,
  rounds: 15,
  async prepare() {
    const { page, large, small, end } = await appWithManySteps()
    return {
      ours: () => page.evaluate(timeToOpen, [large, small] as const),
      bare: () => page.evaluate(timeToOpen, null),
      end,
    }
  },
} satisfies Figure

/** Runs in the page: until the last node and the last way are painted. Then the graph is closed again. */
async function timeToOpen(workflows: readonly [large: string, small: string] | null): Promise<number> {
  const press = (id = '') => window.__tvkControls.get(`workflows.selected.${id}`)?.invoke()
  const within = workflows ? 'section' : '#bare-graph'
  const count = (what: string) => document.querySelectorAll(`${within} .react-flow__${what}`).length
  const isShown = () => {
    const last = [...document.querySelectorAll<HTMLElement>(`${within} .react-flow__node`)].at(-1)
    return count('node') > 200 && count('edge') >= 200 && last?.style.visibility === 'visible'
  }
  const begin = performance.now()
  const close = workflows ? () => void press(workflows[1]) : window.bareGraph.openBareGraph()
  if (workflows) await press(workflows[0])
  while (!isShown()) await new Promise(resolve => setTimeout(resolve))
  const painted = await new Promise<number>(requestAnimationFrame)
  const time = Math.max(painted, performance.now()) - begin
  close()
  while (count('node') > 200) await new Promise(resolve => setTimeout(resolve, 20))
  await new Promise(resolve => setTimeout(resolve, 100))
  return time
}
