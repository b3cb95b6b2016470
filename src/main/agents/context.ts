import { ended } from '../text/index.ts'
import { contentBeyondScaffold } from './ownContent.ts'
import { getAgent } from './store.ts'
import { withNewestWork } from './workLog.ts'

export interface AgentContext {
  readonly prompt: string
  /** The files whose content went into the prompt. */
  readonly included: readonly string[]
  readonly bytes: number
}

/** What an agent is asked to do: a piece of work, or a talk. */
export type Surface = 'task' | 'call'

const SURFACE_FILES: Readonly<Record<Surface, readonly string[]>> = {
  task: ['Soul.md', 'Knowledge.md', 'Skills.md', 'Learn.md', 'Memory.md'],
  call: ['Soul.md', 'Knowledge.md', 'Skills.md'],
}

const SECTION_TITLE: Readonly<Record<string, string>> = {
  'Soul.md': 'WHO YOU ARE',
  'Knowledge.md': 'WHAT YOU KNOW',
  'Skills.md': 'WHAT YOU CAN DO',
  'Learn.md': 'CORRECTIONS YOU HAVE BEEN GIVEN',
  'Memory.md': 'YOUR RECENT WORK',
}

const CONTEXT_WARN_BYTES = 24_000

/**
 * The system prompt with which an agent works: its base prompt, and what its files say right now. Only the notes of its
 * own work are cut, and those of other projects left out.
 */
export function buildAgentContext(
  agentId: string,
  surface: Surface,
  projectId: string | null = null,
): AgentContext {
  const agent = getAgent(agentId)
  const sections = SURFACE_FILES[surface]
    .map(filename => ({
      filename,
      content: withNewestWork(contentBeyondScaffold(agentId, filename), projectId),
    }))
    .filter(({ content }) => content)
  const titled = sections.map(({ filename, content }) => `## ${SECTION_TITLE[filename]}\n${ended(content)}`)
  const prompt = [agent?.systemPrompt.trim(), ...titled].filter(Boolean).join('\n\n')
  const included = sections.map(({ filename }) => filename)
  const bytes = Buffer.byteLength(prompt)
  if (bytes > CONTEXT_WARN_BYTES) {
    console.warn(
      `[AgentContext] ${agent?.name ?? agentId} (${agentId.slice(0, 8)}) ${surface} context is ${bytes} bytes ` +
        `from ${included.join(', ')} — above the ${CONTEXT_WARN_BYTES}-byte notice threshold. Nothing was trimmed.`,
    )
  }
  return { prompt, included, bytes }
}
