import { setImmediate } from 'node:timers/promises'
import { ExplainedError, forUser } from '../../frame/errors/index.ts'
import { handle } from '../../frame/messages/index.ts'
import { repeat } from '../../frame/recurring/index.ts'
import { getMemoryManagerConfig, isMemoryManagerPaused } from '../../frame/settings/index.ts'
import { DEFAULT_WS_ID } from '../../frame/storage/index.ts'
import { inLine } from '../../frame/work/index.ts'
import { listAgents } from '../../records/agents/index.ts'
import { listAnomalyFlags } from '../../records/trust/index.ts'
import { processAllStagingNotes } from '../memory/index.ts'
import { auditAgent } from './audit.ts'
import { synthesise } from './synthesis.ts'

export { globalMemory } from './synthesis.ts'

const TICK_MS = 60 * 60_000

export function startAgentMemoryManager(): void {
  handle('agentMemory:forceTick', forceTick)
  repeat({
    name: 'memory_manager_tick',
    periodMs: TICK_MS,
    rests: isMemoryManagerPaused,
    run: async () => void (await runMemoryManagerTick()),
    failed: '[AgentMemoryManager] Tick error:',
  })
  console.log('[AgentMemoryManager] Started — running every 60 minutes')
}

/** Runs a pass, and answers what has failed, as sentences. Never two at once, which would flag the same entry twice. */
const runMemoryManagerTick = (): Promise<string[]> => inLine('memory manager', tick)

/** Runs a pass that the user has asked for. They are told what has kept it from its work. */
async function forceTick(): Promise<void> {
  const { agentName } = getMemoryManagerConfig()
  if (isMemoryManagerPaused()) {
    throw new ExplainedError(
      `${agentName} is paused. Let the system agents run again in Settings → Governance.`,
    )
  }
  const [failure] = await runMemoryManagerTick()
  if (failure) throw new ExplainedError(failure)
}

async function tick(): Promise<string[]> {
  if (isMemoryManagerPaused()) {
    console.log('[MemoryManager] System paused (all) — skipping tick')
    return []
  }
  console.log('[AgentMemoryManager] Tick started')
  const failures: string[] = []
  /**
   * Does a part of the pass, after others were answered. Once the user has paused the memory manager, the parts that are
   * left do nothing.
   */
  const attempt = async (what: string, work: () => Promise<void>) => {
    await setImmediate()
    if (isMemoryManagerPaused()) return
    try {
      await work()
    } catch (error) {
      failures.push(forUser(error, `[AgentMemoryManager] ${what}`))
    }
  }
  const agents = listAgents(DEFAULT_WS_ID)
  const flags = listAnomalyFlags()
  // The chief is left out: what it has done isn't a task, and the system itself writes its log.
  for (const agent of agents.filter(({ privilegedRoles }) => !privilegedRoles.includes('chief'))) {
    await attempt(`Anomaly detection for agent ${agent.id}`, () => auditAgent(agent, flags))
  }
  await attempt('Synthesis', () => synthesise(agents))
  await attempt('Waiting notes', processAllStagingNotes)
  console.log('[AgentMemoryManager] Tick completed')
  return failures
}
