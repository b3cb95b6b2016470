/*
 * Ties message names to the functions that answer them, for guessing a platform, routing an
 * instruction, executing a task and managing spared actions. Routing has a model decide inside a
 * named piece of work, logs the outcome and hands it back, while the platform guess only looks for
 * words in the text.
 */
import { forUser } from '../../frame/errors/index.ts'
import { handle } from '../../frame/messages/index.ts'
import { sessionLog } from '../../frame/storage/index.ts'
import { clipLine } from '../../frame/text/index.ts'
import { doWork } from '../../frame/work/index.ts'
import { routeTask, whoseRequest } from '../../models/prompts/index.ts'
import { onServerGone } from '../../services/connections/index.ts'
import { askAgainAbout, askAgainAboutServer, listSparedActions } from './spared.ts'
import { executePlatformTask } from './task.ts'

export function registerActingHandlers(): void {
  handle('agent:detectPlatform', detectPlatform)
  handle('agent:routeTask', async ({ instruction, connectedPlatforms, ...asked }) => {
    try {
      // Until it is decided there is no task, and its request would be lost.
      const decision = await doWork({ name: `“${clipLine(instruction, 60)}”` }, () =>
        routeTask(instruction, connectedPlatforms, whoseRequest(asked)),
      )
      // The default `ai` only fills the log entry; the caller gets `decision` unchanged, even
      // without a `platformId`.
      const { route, platformId: platform = 'ai', method, confidence } = decision
      sessionLog('TASK_ROUTED', { route, platform, method, confidence })
      return decision
    } catch (error) {
      // A failed routing still answers with a decision, so the caller sees route `ai` with the
      // reason instead of an error.
      const reason = forUser(error, 'agent:routeTask')
      return { route: 'ai', confidence: 'low', reason, method: 'fallback' }
    }
  })
  handle('agent:executePlatformTask', executePlatformTask)
  onServerGone(askAgainAboutServer)
  handle('governance:spared:list', listSparedActions)
  handle('governance:spared:end', askAgainAbout)
}

/**
 * The spaces in ` pr ` keep it from matching inside words such as “price”.
 */
const WORDS = {
  github: ['github', 'repo', 'pull request', ' pr '],
  notion: ['notion'],
  stripe: ['stripe', 'subscription', 'invoice'],
} as const

/** A quick guess, whether the service is connected or not. */
function detectPlatform(instruction: string): keyof typeof WORDS | null {
  const text = instruction.toLowerCase()
  const services = Object.keys(WORDS) as (keyof typeof WORDS)[]
  // The order of `WORDS` settles ties: “Add the invoice to Notion” gives `notion`, as `stripe` is
  // tried after it.
  return services.find(id => WORDS[id].some(word => text.includes(word))) ?? null
}
