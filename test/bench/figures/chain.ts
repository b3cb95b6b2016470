/*
 * Measures what running a workflow adds to the tasks it consists of. One agent and one workflow of
 * 100 steps are created through the page, and a vendor gives the same short answer throughout, so
 * the model's part is alike on both sides. Both clocks run inside the page, which leaves the way
 * between test and page out of the times.
 */
import { startApp } from '../../app.ts'
import { startVendors } from '../../vendors/index.ts'
import type { Figure } from '../figure.ts'

const STEPS = 100

export default {
  name: 'A workflow of 100 steps in a row, against 100 tasks dispatched in a row',
  limit: 1.5,
  rounds: 5,
  async prepare() {
    const vendors = await startVendors()
    vendors.ollama.always('Said.')
    const app = await startApp({ addresses: vendors.addresses })
    const { page } = await app.window()
    const [agentId, workflowId] = await page.evaluate(async steps => {
      const { agents, providers, workflows } = window.tavik
      const local = {
        vendor: 'ollama',
        name: 'Local',
        type: 'local',
        defaultModel: '',
        enabled: true,
      } as const
      await providers.add(local, '')
      const { agent } = await agents.create({ workspaceId: 'ws-default', name: 'Ada', icon: '', color: '' })
      await agents.setTrustMode({ agentId: agent.id, mode: 'autonomous' })
      const workflow = await workflows.create({ name: 'Row' })
      const step = { workflowId: workflow?.id ?? '', agentId: agent.id, instructionTemplate: 'Say it' }
      // Orders start at 1 and the steps are added one after another, so they form a single row.
      for (let order = 1; order <= steps; order++) {
        await workflows.addStep({ ...step, stepOrder: order, outputType: 'None' })
      }
      return [agent.id, step.workflowId] as const
    }, STEPS)
    return {
      ours: () =>
        page.evaluate(async id => {
          const { workflows } = window.tavik
          // Listens before the run is started, so that an end reported while `run` is still
          // pending isn't missed. The event isn't compared with the workflow's id, which is enough
          // while one run goes on at a time.
          const ended = new Promise<void>((resolve, reject) => {
            const stop = workflows.onEvent(event => {
              if (event.type !== 'runCompleted' && event.type !== 'runFailed') return
              // Removed at the first end, or listeners would pile up over the rounds.
              stop()
              // A failed run must not pass for a quick one.
              if (event.type === 'runFailed') reject(new Error(event.error))
              else resolve()
            })
          })
          const begin = performance.now()
          await workflows.run(id)
          await ended
          return performance.now() - begin
        }, workflowId),
      bare: () =>
        page.evaluate(
          async ([agentId, count]) => {
            const { ai, tasks } = window.tavik
            const task = {
              workspaceId: 'ws-default',
              text: 'Say it',
              agentId,
              agentName: 'Ada',
              agentColor: '',
            }
            const begin = performance.now()
            // The next task is created after the previous answer has arrived, as in a row of
            // steps.
            for (let i = 0; i < count; i++) {
              const { id } = await tasks.create(task)
              const answer = await ai.dispatch(id, agentId, 'Say it', '', '')
              // Dispatching can report a failure in its answer without throwing, so this has to be
              // checked.
              if (!answer.success) throw new Error(answer.error)
            }
            return performance.now() - begin
          },
          [agentId, STEPS] as const,
        ),
      // The application quits before its home is removed, and the vendors it talks to stop last.
      async end() {
        await app.quit()
        app.home.remove()
        vendors.stop()
      },
    }
  },
} satisfies Figure
