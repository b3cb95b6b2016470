/*
 * Prepares a window in which the app's workflow canvas can be compared with the graph library on
 * its own. A workflow of 200 steps and an empty one are made over `window.tavik`; then a plain
 * copy of the graph, the library's stylesheet and a separately built script are placed on
 * `window`. The caller gets both workflow ids and has to call `end`, which quits the app and
 * removes its home.
 */
import { readFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { build } from 'vite'
import { startApp } from '../app.ts'

const STEPS = 200
const ACROSS = 10

/** Opens a window with a workflow of many steps. The graph library alone can show the same number of nodes there. */
export async function appWithManySteps() {
  const app = await startApp()
  const main = await app.window()
  const { page } = main
  const [large = '', small = ''] = await page.evaluate(draw, [STEPS, ACROSS] as const)
  // The workflows were made over the bridge, not in the interface, so the page is loaded anew.
  // This comes before anything is put on `window`, since a reload would wipe it.
  await page.reload()
  await app.window()
  await page.evaluate(await bareGraph())
  await page.evaluate(keepBareCopy, large)
  const look = readFileSync(resolve('node_modules/@xyflow/react/dist/style.css'), 'utf8')
  // Returning `name` keeps the page from having to send the whole `window` back as the result.
  await page.evaluate(text => Object.assign(window, { bareLook: text }).name, look)
  await main.show('workflows')
  // The empty workflow is opened, so that the caller decides when to show the large one.
  await main.click(`workflows.selected.${small}`)
  await main.waitForControl('workflows.action')
  return { main, page, large, small, end: () => app.quit().then(() => app.home.remove()) }
}

/** Runs in the page. Draws rows of steps, each connected with the one above it. */
async function draw([count, across]: readonly [number, number]): Promise<string[]> {
  const { agents, workflows } = window.tavik
  const { agent } = await agents.create({ workspaceId: 'ws-default', name: 'Juno', icon: '', color: '' })
  const large = await workflows.create({ name: 'Large' })
  const small = await workflows.create({ name: 'Small' })
  const ids: string[] = []
  for (let index = 0; index < count; index++) {
    const step = await workflows.addStep({
      workflowId: large?.id ?? '',
      name: `Step ${index + 1}`,
      stepOrder: index + 1,
      agentId: agent.id,
      instructionTemplate: 'Look after the lamps.',
      outputType: 'Text',
      canvasX: (index % across) * 240,
      canvasY: 200 + Math.floor(index / across) * 180,
    })
    // With 10 across, index 23 stands at x 720 and y 560 and is led to by index 13. The first row
    // finds nothing above it and gets no edge.
    const above = ids[index - across]
    if (step && above) await workflows.addEdge({ fromStepId: above, toStepId: step.id })
    ids.push(step?.id ?? '')
  }
  return [large?.id ?? '', small?.id ?? '']
}

/** Runs in the page. Stores the same graph with the same texts in the form that the library alone needs. */
async function keepBareCopy(workflowId: string): Promise<void> {
  const { workflows } = window.tavik
  const steps = await workflows.listSteps(workflowId)
  const ways = await workflows.listEdges(workflowId)
  const trigger = { id: 'trigger', position: { x: 300, y: 0 }, data: { label: 'Trigger' } }
  // Steps without an incoming edge, here the first row, are the ones to tie to the trigger.
  const led = new Set(ways.map(way => way.toStepId))
  const roots = steps.filter(({ id }) => !led.has(id))
  const arrow = { markerEnd: { type: 'arrowclosed' } }
  Object.assign(window, {
    bareNodes: [
      trigger,
      ...steps.map(({ id, name, canvasX, canvasY }) => ({
        id,
        position: { x: canvasX ?? 0, y: canvasY ?? 0 },
        data: { label: `Action ${name} Juno Text` },
      })),
    ],
    bareEdges: [
      ...roots.map(({ id }) => ({ id: `to-${id}`, source: 'trigger', target: id, ...arrow })),
      ...ways.map(({ id, fromStepId, toStepId }) => ({
        id,
        source: fromStepId,
        target: toStepId ?? '',
        ...arrow,
      })),
    ],
  })
}

async function bareGraph(): Promise<string> {
  const built = await build({
    configFile: false,
    logLevel: 'error',
    define: { 'process.env.NODE_ENV': '"production"' },
    build: {
      write: false,
      minify: false,
      lib: { entry: join(import.meta.dirname, 'graph.ts'), formats: ['iife'], name: 'bareGraph' },
    },
  })
  // A library build gives a list of outputs, here one for the single format. Any other result
  // leaves `chunk` undefined and ends in the error.
  const [{ output } = { output: [] }] = Array.isArray(built) ? built : []
  const [chunk] = output
  if (chunk?.type !== 'chunk') throw new Error('The bare graph could not be built.')
  return `${chunk.code}; window.bareGraph = bareGraph`
}
