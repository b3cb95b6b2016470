/*
 * Measures how long the page's requests wait while background work goes on over a home filled with
 * years of tasks. The application starts twice: first to create agents and learn their ids, then,
 * after the files and rows for those ids were written, to be measured. A round starts the watcher
 * in the page, finishes a task, waits for its note, forces a tick of the agents' memory, and reads
 * the longest time.
 */
import { writeFileSync } from 'node:fs'
import { DatabaseSync } from 'node:sqlite'
import { startApp } from '../../app.ts'
import type { Home } from '../../home.ts'
import { startVendors } from '../../vendors/index.ts'
import type { Figure } from '../figure.ts'
import { watchRequests } from '../longestRequest.ts'
import { usedHome, YEARS } from '../usedHome.ts'

const AGENTS = 10
const FLAGS = 300

export default {
  name: 'The longest request while a result is noted down and the memory manager looks through years of work, against 200 ms',
  limit: 1,
  rounds: 5,
  async prepare() {
    const vendors = await startVendors()
    const { addresses, openai } = vendors
    // One fixed answer serves both the tasks and the questions about anomalies.
    openai.always('NO_ANOMALIES')
    // Each finished task has left one.
    const home = await usedHome({ ...YEARS, notes: YEARS.tasks })
    const first = await startApp({ home, addresses })
    const { agents, provider } = await (await first.window()).page.evaluate(setUp, AGENTS)
    // Quit before the files are changed, so the second start finds them complete.
    await first.quit()
    fillMemories(home, agents)

    const app = await startApp({ home, addresses })
    const { page } = await app.window()
    await page.waitForFunction(async () => (await window.tavik.boot.getState()).done)
    // Waits until all notes were read once.
    await page.evaluate(() => window.tavik.memoryVault.recall('offer'))
    return {
      async ours() {
        // The handle keeps the watcher alive in the page between the calls, until `end` gives its
        // result.
        const longest = await page.evaluateHandle(watchRequests)
        // Counted before the task starts, as earlier rounds have left requests in the list. The
        // loop below needs this because the note's request may still be outstanding when the
        // dispatch has returned.
        const asked = openai.asked.length
        await page.evaluate(finishTask, [agents[0] ?? '', provider] as const)
        // The task itself, and its note.
        while (openai.asked.length < asked + 2) await page.waitForTimeout(20)
        await page.evaluate(() => window.tavik.agentMemory.forceTick())
        return longest.evaluate(({ end }) => end())
      },
      // A constant in place of a second measurement. The ratio is then the longest request divided
      // by 200 ms: 150 ms gives 0.75, and anything above 200 ms exceeds the limit of 1.
      bare: async () => 200,
      async end() {
        await app.quit()
        home.remove()
        vendors.stop()
      },
    }
  },
} satisfies Figure

/** Runs in the page: adds agents and a model, and sets up the memory manager. */
async function setUp(count: number) {
  const { agents, memoryManager, providers } = window.tavik
  const cloud = { vendor: 'openai', name: 'OpenAI', type: 'cloud', defaultModel: '', enabled: true } as const
  const { id: provider } = await providers.add(cloud, 'key')
  await memoryManager.saveConfig({ onboardingComplete: true })
  const ids: string[] = []
  for (let n = 0; n < count; n++) {
    const { agent } = await agents.create({
      workspaceId: 'ws-default',
      name: `Ada ${n}`,
      icon: '',
      color: '',
    })
    ids.push(agent.id)
  }
  // The ids are made by the application, so they have to be handed back for the rows and files
  // written later.
  return { agents: ids, provider }
}

/** Runs in the page. */
async function finishTask([agentId, provider]: readonly [string, string]) {
  const { ai, tasks } = window.tavik
  const text = 'Write an offer'
  const given = { workspaceId: 'ws-default', text, agentId, agentName: 'Ada', agentColor: '' }
  const { id } = await tasks.create(given)
  await ai.dispatch(id, agentId, text, provider, '')
}

/** Gives the tasks to these agents. Each has noted its own, and some entries wait for the user's judgement. */
function fillMemories(home: Home, agents: readonly string[]): void {
  const database = new DatabaseSync(home.inside('DuvevOV/workspace/duvevov.db'))
  const flag = database.prepare(
    `INSERT INTO agent_anomaly_flags (id, source_agent_id, target_agent_id, flagged_entry, reason, created_at)
     VALUES (?, 'system', ?, ?, '', '2024-01-01')`,
  )
  for (const [index, agentId] of agents.entries()) {
    // The generated tasks belong to placeholders such as "agent-0". They are moved to the real
    // agent at the same index, and count as started when they were created.
    database
      .prepare('UPDATE tasks SET agent_id = ?, started_at = created_at WHERE agent_id = ?')
      .run(agentId, `agent-${index}`)
    const done = database
      .prepare('SELECT text, created_at AS at FROM tasks WHERE agent_id = ? ORDER BY created_at')
      .all(agentId)
    // One entry for each task of this agent, oldest first, so the memory grows with the years of
    // work.
    const entries = done.map(({ text, at }) => `---\nDate: ${at}\nTask: "${text}"\nOutcome: done`)
    writeFileSync(home.inside(`DuvevOV/workspace/agents/${agentId}/Memory.md`), entries.join('\n'))
    // With ten agents, 30 flags each. A count that doesn't divide 300 would round up: seven agents
    // would get 43 each.
    for (let n = 0; n < FLAGS / agents.length; n++)
      flag.run(`flag-${index}-${n}`, agentId, `Fly to Mars ${n}`)
  }
  database.close()
}
