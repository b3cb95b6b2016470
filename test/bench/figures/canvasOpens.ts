import { appWithManySteps } from '../canvas.ts'
import type { Figure } from '../figure.ts'

export default {
  name: 'Opening a workflow of 200 steps, against reading it and showing it in the bare graph library',
  limit: 1.5,
  rounds: 15,
  async prepare() {
    const { page, large, small, end } = await appWithManySteps()
    return {
      ours: () => page.evaluate(timeToOpen, { large, small }),
      bare: () => page.evaluate(timeToOpen, { large }),
      end,
    }
  },
} satisfies Figure

/**
 * Runs in the page. Measures the time until the last node and the last connection are drawn, and closes the graph
 * again; ours by opening the small workflow. The library alone also has to read the workflow, since that takes time
 * however it is shown.
 */
async function timeToOpen({ large, small }: { large: string; small?: string }): Promise<number> {
  const press = (id: string) => window.__tvkControls.get(`workflows.selected.${id}`)?.invoke()
  const within = small ? 'section' : '#bare-graph'
  const count = (what: string) => document.querySelectorAll(`${within} .react-flow__${what}`).length
  const isShown = () => {
    const last = [...document.querySelectorAll<HTMLElement>(`${within} .react-flow__node`)].at(-1)
    return count('node') > 200 && count('edge') >= 200 && last?.style.visibility === 'visible'
  }
  const begin = performance.now()
  if (small) await press(large)
  else await Promise.all([window.tavik.workflows.listSteps(large), window.tavik.workflows.listEdges(large)])
  const close = small ? () => void press(small) : window.bareGraph.openBareGraph()
  while (!isShown()) await new Promise(resolve => setTimeout(resolve))
  const painted = await new Promise<number>(requestAnimationFrame)
  const time = Math.max(painted, performance.now()) - begin
  close()
  while (count('node') > 200) await new Promise(resolve => setTimeout(resolve, 20))
  await new Promise(resolve => setTimeout(resolve, 100))
  return time
}
