import type { Agent } from '../../../../../contract/index.ts'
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
  /** The provider that has just been connected, if any; otherwise the user's first one is asked. */
  readonly providerId: string | undefined
  /** Ends the waiting only. */
  readonly signal: AbortSignal
}

/** Answers what the model wrote. */
export async function runFirstTask({ agent, text, providerId, signal }: FirstTask): Promise<string> {
  const { ai, providers, tasks } = window.tavik
  const ranked = await providers.list()
  const provider =
    ranked.find(({ id }) => id === providerId) ?? ranked.find(({ enabled }) => enabled) ?? ranked[0]
  if (!provider) throw new Error('No provider available.')
  const task = await tasks.create({
    workspaceId: DEFAULT_WS_ID,
    text,
    agentId: agent.id,
    agentName: agent.name,
    agentColor: agent.color,
  })
  console.log(`[Onboarding] REAL task ${task.id} dispatched via ${provider.name} (${provider.defaultModel})`)
  return new Promise((resolve, reject) => {
    // A refusal before the task has begun is in the answer alone.
    ai.dispatch(task.id, agent.id, text, provider.id, provider.defaultModel).then(answer => {
      if (!answer.success) reject(new Error(answer.error))
    }, reject)
    resultOf(task.id, signal).then(resolve, reject)
  })
}

/** Reads the task until it has ended. */
async function resultOf(taskId: string, signal: AbortSignal): Promise<string> {
  for (;;) {
    await sleep(LOOK_AGAIN_MS)
    if (signal.aborted) throw new Error('Nobody waits for the task any more.')
    const task = await window.tavik.tasks.get(taskId)
    if (!task) throw new Error('Task row disappeared.')
    if (task.status === 'done') return task.result ?? ''
    if (task.status === 'error') throw new Error(task.error || 'Task failed.')
  }
}
