import { startApp } from '../../app.ts'
import { startVendors } from '../../vendors/index.ts'
import type { Figure } from '../figure.ts'

const CHUNKS = 5000
const paragraph = (at: number) =>
  `Sheet ${at} gives **light** at the source, so it is brought to the head:\n\n\`\`\`python\nlumen[${at}] = source * 0.86\n\`\`\`\n\n`
const text = Array.from({ length: CHUNKS / 20 }, (_, at) => paragraph(at)).flatMap(each =>
  Array.from({ length: 20 }, (_, part) => each.slice(part * 6, part === 19 ? undefined : part * 6 + 6)),
)

export default {
  name: 'Last letter and slowest frame of an answer of 1,000 chunks a second in the task sheet, against 100 ms',
  limit: 1,
  rounds: 3,
  async prepare() {
    const vendors = await startVendors()
    const { lmstudio } = vendors
    lmstudio.always({ text: [...text, 'The end.'], rate: 1000 })
    const app = await startApp()
    const main = await app.window()
    const { page } = main
    await page.waitForFunction(async () => (await window.tavik.boot.getState()).done)
    const chosen = await page.evaluate(async baseUrl => {
      const { agents, providers } = window.tavik
      const local = {
        vendor: 'lmstudio',
        name: 'Local',
        type: 'local',
        defaultModel: '',
        enabled: true,
      } as const
      const provider = await providers.add({ ...local, baseUrl })
      const { agent } = await agents.create({
        workspaceId: 'ws-default',
        name: 'Ada',
        icon: 'A',
        color: '#4A9EFF',
      })
      return { agent, providerId: provider.id }
    }, lmstudio.baseUrl)

    return {
      async ours() {
        const id = await page.evaluate(async ({ agent, providerId }) => {
          const { ai, tasks } = window.tavik
          const { id: agentId, name: agentName, color: agentColor, workspaceId } = agent
          const task = await tasks.create({ workspaceId, text: 'Compare', agentId, agentName, agentColor })
          void ai.dispatch(task.id, agentId, 'Compare', providerId, '')
          return task.id
        }, chosen)
        await main.invoke(`app.detail-task.${id}`)
        const { slowest, seen } = await page.evaluate(watchSheet)
        await main.click('taskDetail.on-close-2')
        const ended = performance.timeOrigin + (lmstudio.asked.at(-1)?.answeredAt ?? 0)
        return Math.max(slowest, seen - ended)
      },
      bare: async () => 100,
      async end() {
        await app.quit()
        app.home.remove()
        vendors.stop()
      },
    }
  },
} satisfies Figure

/** Runs in the page. Follows each frame until the end of the answer is on the screen. */
async function watchSheet() {
  const frame = () => new Promise<number>(requestAnimationFrame)
  const end = () => document.querySelector('[data-layer="sheet"]')?.textContent?.includes('The end.')
  let slowest = 0
  for (let last = await frame(); !end(); ) {
    const now = await frame()
    slowest = Math.max(slowest, now - last)
    last = now
  }
  // This frame's content is on the screen when the next one begins.
  const painted = await frame()
  return { slowest, seen: performance.timeOrigin + painted }
}
