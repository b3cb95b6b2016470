import type { Agent, Task } from '../../../../../contract/index.ts'
import { DEFAULT_WS_ID } from '../../../../../contract/workspace.ts'
import { sleep } from '../../../lib/sleep.ts'
import { roster } from '../../records/roster.ts'
import { LOOK_AGAIN_MS } from '../../work/work.ts'

const COLOR = '#00b3cc'

/** The agent that was hired last. The setup can have been run before, without a first task. */
export async function findAgent(): Promise<Agent | undefined> {
  return roster(await window.tavik.agents.list(DEFAULT_WS_ID)).hired.at(-1)
}

export async function createFirstAgent(name: string, purpose: string): Promise<Agent> {
  if (!name || !purpose) throw new Error('Name and purpose are required.')
  const { agent } = await window.tavik.agents.create({
    workspaceId: DEFAULT_WS_ID,
    name,
    icon: '🤖',
    color: COLOR,
    role: { jobTitle: name, department: 'operations', primaryResponsibility: purpose, expertiseTags: [] },
    profile: { tone: 'professional', outputFormat: 'prose', workStyle: '' },
    aiPermissions: { allowedTools: [], allowedProviderIds: [], maxTokensPerTask: 1000 },
    appPermissions: [],
    webPlatformPermissions: [],
    systemPrompt: `You are ${name}. ${purpose} Be concise.`,
  })
  console.log(`[Onboarding] REAL agent created: ${agent.id} (${agent.name})`)
  return agent
}

interface FirstTask {
  readonly agent: Agent
  readonly text: string
  /** The provider that has just been connected. If absent, the first one that is ready does the task. */
  readonly providerId: string | undefined
  /** Ends the waiting, but not the task. */
  readonly signal: AbortSignal
  /** Called with a sentence for what the task waits for, and with nothing when it goes on. */
  readonly onWait: (why: string | undefined) => void
}

/** Has the agent do the task, and answers it when it is finished. */
export async function runFirstTask(order: FirstTask): Promise<Task> {
  const { agent, text, providerId } = order
  const { ai, providers, tasks } = window.tavik
  const present = await providers.list()
  if (present.length === 0) throw new Error('No provider available.')
  const provider = present.find(({ id, refusal }) => id === providerId && !refusal)
  const task = await tasks.create({
    workspaceId: DEFAULT_WS_ID,
    text,
    agentId: agent.id,
    agentName: agent.name,
    agentColor: agent.color,
  })
  const via = provider ? `${provider.name} (${provider.defaultModel})` : 'the first provider that is ready'
  console.log(`[Onboarding] REAL task ${task.id} dispatched via ${via}`)
  return new Promise((resolve, reject) => {
    // If the task is refused before it has begun, only this answer says so.
    ai.dispatch(task.id, agent.id, text, provider?.id ?? '', provider?.defaultModel ?? '').then(answer => {
      if (!answer.success) reject(new Error(answer.error))
    }, reject)
    endOf(task.id, order).then(resolve, reject)
  })
}

/** Reads the task until it has ended. */
async function endOf(taskId: string, { signal, onWait }: FirstTask): Promise<Task> {
  for (;;) {
    await sleep(LOOK_AGAIN_MS)
    if (signal.aborted) throw new Error('Nobody waits for the task any more.')
    const task = await window.tavik.tasks.get(taskId)
    if (!task) throw new Error('Task row disappeared.')
    if (task.status === 'done') return task
    onWait(task.waitsFor)
    if (task.status === 'error') throw new Error(task.error || 'Task failed.')
  }
}
