/*
 * Finds the longest time a page waits for an answer while an agent types and the screen is
 * captured. The application runs on a display of its own with a text field opened beside it. The
 * other side is a fixed 100 ms, so with a limit of 1 the figure is really an absolute bound: 80 ms
 * gives 0.8, 130 ms gives 1.3.
 */
import { startApp } from '../../app.ts'
import { startDisplay } from '../../display.ts'
import type { Figure } from '../figure.ts'

export default {
  name: 'The longest request while an agent types 1,000 letters and a 4K screen is captured, against 100 ms',
  limit: 1,
  rounds: 5,
  on: 'linux',
  async prepare() {
    const display = await startDisplay('3840x2160')
    const app = await startApp({ env: { ...display.env, DUVEVOV_HEADLESS: '' } })
    const { page } = await app.window()
    const agentId = await page.evaluate(async () => {
      await window.tavik.governance.computerUse.setEnabled(true)
      const notes = { appId: 'notes', bundleId: 'notes', appName: 'Notes', appCategory: 'other' }
      const may = { allowedActions: [], accessLevel: 'full', requiresApproval: false } as const
      const { agent } = await window.tavik.agents.create({
        workspaceId: 'ws-default',
        name: 'Ada',
        icon: '',
        color: '',
        appPermissions: [{ ...notes, ...may }],
      })
      await window.tavik.window.minimize()
      return agent.id
    })
    // Opened after the application's window is minimized, and with autofocus, so that the letters
    // have a field without a click.
    const other = await display.open('<textarea autofocus></textarea>')
    return {
      ours: () => page.evaluate(longestRequest, agentId),
      bare: async () => 100,
      async end() {
        await other.close()
        await app.quit()
        app.home.remove()
        // The display goes last, because the application and the text field are shown on it.
        display.end()
      },
    }
  },
} satisfies Figure

/** Runs in the page. Measures how long a request takes at most while an agent is typing. */
async function longestRequest(agentId: string): Promise<number> {
  // This function is sent to the page as text, so it can't use anything from the module around it.
  const { control, system } = window.tavik
  const text = 'Dear Ada, '.repeat(100)
  const typing = { actionType: 'type', target: 'notes', agentId, workspaceId: 'ws-default', params: { text } }
  const work = Promise.all([control.execute(typing), control.captureDesktop()])
  let isDone = false
  const end = () => {
    isDone = true
  }
  // Failure ends the loop as well; awaiting `work` below then throws the error.
  work.then(end, end)
  let longest = 0
  while (!isDone) {
    const begin = performance.now()
    await system.ping()
    longest = Math.max(longest, performance.now() - begin)
    await new Promise(resolve => setTimeout(resolve, 5))
  }
  const [typed, { screenshotPath }] = await work
  if (typed.outcome !== 'executed' || !screenshotPath) throw new Error(JSON.stringify(typed))
  return longest
}
