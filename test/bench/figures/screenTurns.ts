import { setTimeout as sleep } from 'node:timers/promises'
import { startApp } from '../../app.ts'
import { signIn } from '../../signIn.ts'
import { computer } from '../../vendors/computerUse.ts'
import { startVendors } from '../../vendors/index.ts'
import { startWindows } from '../../windows.ts'
import { type Figure, timed } from '../figure.ts'

const TURNS = 10
const PAUSE_MS = 250
const WINDOW = { x: 0, y: 0, width: 1920, height: 1080 }

export default {
  name: 'A turn of a task on the screen, against its bare pictures, measurements, requests and pauses',
  limit: 1.2,
  rounds: 3,
  on: 'linux',
  async prepare() {
    const vendors = await startVendors()
    const { env, end } = await startWindows('<button>Save</button>', 'notes')
    const { addresses } = vendors
    const app = await startApp({ platform: 'win32', fromSources: true, addresses, env })
    const main = await app.window()
    await signIn(main)
    const { page } = main
    const agentId = await page.evaluate(async () => {
      const { agents, governance, providers, window: ours } = window.tavik
      await governance.computerUse.setEnabled(true)
      const provider = { vendor: 'anthropic', name: 'Anthropic', type: 'cloud', defaultModel: '' } as const
      await providers.add({ ...provider, enabled: true }, 'sk-ant-key')
      const notes = { appId: 'notes', bundleId: 'notes', appName: 'Notes', appCategory: 'other' }
      const may = { allowedActions: [], accessLevel: 'full', requiresApproval: false } as const
      const appPermissions = [{ ...notes, ...may }]
      const look = { name: 'Ada', icon: '', color: '' }
      const { agent } = await agents.create({ workspaceId: 'ws-default', ...look, appPermissions })
      await ours.minimize()
      return agent.id
    })
    const look = () => page.evaluate(() => window.tavik.control.diagReadState())
    const lookForWindows = () =>
      page.evaluate(() => {
        const { diagReadState, diagTargets } = window.tavik.control
        return Promise.all([diagReadState(), diagTargets()])
      })
    const request = () =>
      fetch(`${vendors.anthropic.baseUrl}/v1/messages`, { method: 'POST', body: 'x'.repeat(300_000) })
    return {
      async ours() {
        const click = { acts: [computer('left_click', { coordinate: [640, 400] })] }
        vendors.anthropic.nextOnScreen(...Array(TURNS + 1).fill(click), 'Done.')
        const times = await page.evaluate(runTask, agentId)
        return ((times.at(-1) ?? 0) - (times[0] ?? 0)) / (TURNS + 1)
      },
      bare: () =>
        timed(async () => {
          await lookForWindows()
          await app.call('desktopAccess', 'captureForModel', WINDOW)
          await look()
          await request()
          await lookForWindows()
          // Something else may have come to the place by now.
          await app.call('desktopAccess', 'captureForModel', WINDOW)
          await sleep(PAUSE_MS)
        }),
      async end() {
        await app.quit()
        app.home.remove()
        await end()
      },
    }
  },
} satisfies Figure

/** Runs in the page. Answers when the task told of its turns. */
async function runTask(agentId: string): Promise<number[]> {
  const { computerUse } = window.tavik
  const times: number[] = []
  computerUse.onProgress(() => times.push(performance.now()))
  const ended = new Promise(resolve => computerUse.onTaskEnded(resolve))
  const started = await computerUse.start({
    ...{
      agentId,
      goal: 'Save',
      targetApp: 'notes',
      mode: 'auto',
      consent: 'explicit',
      effect: 'reversible',
    },
  })
  if (!started.ok) throw new Error(started.reason)
  await ended
  return times
}
