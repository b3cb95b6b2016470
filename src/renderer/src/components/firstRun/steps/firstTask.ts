import type { Agent, Task } from '../../../../../contract/index.ts'
import { DEFAULT_WS_ID } from '../../../../../contract/workspace.ts'
import { sleep } from '../../../lib/sleep.ts'
import { roster } from '../../records/roster.ts'
import { LOOK_AGAIN_MS } from '../../work/work.ts'

const COLOR = '#00b3cc'

/** The agent that the user hired last: setup can be run again, and end before its first task. */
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
  /** The provider that has just been connected, if any; otherwise the first that is ready does it. */
  readonly providerId: string | undefined
  /** Ends the waiting only. */
  readonly signal: AbortSignal
  /** Gets the sentence for what the task waits for, or nothing once it goes on. */
  readonly onWait: (why: string | undefined) => void
}

/** Answers the finished task. */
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
    // A refusal before the task has begun is in the answer alone.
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
