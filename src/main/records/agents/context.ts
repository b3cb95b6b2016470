import { withEndMarker } from '../../frame/text/index.ts'
import { withNewestEntries } from './newestEntries.ts'
import { contentBeyondScaffold } from './ownContent.ts'
import { getAgent } from './store.ts'

export interface AgentContext {
  readonly prompt: string
  /** The part of it that stands in the files. */
  readonly fromFiles: string
  /** The files whose content went into the prompt. */
  readonly included: readonly string[]
  readonly bytes: number
}

/** What an agent is asked to do: a piece of work, a talk, or to lead the others. */
export type Surface = 'task' | 'call' | 'lead'

const SURFACE_FILES: Readonly<Record<Surface, readonly string[]>> = {
  task: ['Soul.md', 'Knowledge.md', 'Skills.md', 'Learn.md', 'Memory.md'],
  call: ['Soul.md', 'Knowledge.md', 'Skills.md'],
  // Its Memory.md isn't written like the others'.
  lead: ['Soul.md', 'Knowledge.md', 'Skills.md', 'Learn.md'],
}

const SECTION_TITLE: Readonly<Record<string, string>> = {
  'Soul.md': 'WHO YOU ARE',
  'Knowledge.md': 'WHAT YOU KNOW',
  'Skills.md': 'WHAT YOU CAN DO',
  'Learn.md': 'CORRECTIONS YOU HAVE BEEN GIVEN',
  'Memory.md': 'YOUR RECENT WORK',
}

/**
 * How many bytes of its entries a file gives to the prompt. Knowledge and skills are only cut for models that can't
 * hold it all.
 */
const ROOM: Readonly<Record<string, number>> = { 'Learn.md': 6000, 'Memory.md': 6000 }
const SHORT_ROOM = 2500
/** The same for corrections that find no room there: what was wrong still counts. */
const ROOM_FOR_REASONS = 6000

const CONTEXT_WARN_BYTES = 24_000

/**
 * The system prompt with which an agent works: its base prompt, and what its files say right now. Of what was noted there
 * entry by entry it has the newest, and of the finished work that of this project. `isShort` is for models that can't
 * hold it all.
 */
export function buildAgentContext(
  agentId: string,
  surface: Surface,
  projectId: string | null = null,
  isShort = false,
): AgentContext {
  const agent = getAgent(agentId)
  const sections = SURFACE_FILES[surface]
    .map(filename => {
      const room = isShort ? SHORT_ROOM : (ROOM[filename] ?? Infinity)
      const roomForReasons = isShort || filename !== 'Learn.md' ? 0 : ROOM_FOR_REASONS
      const own = contentBeyondScaffold(agentId, filename)
      const content = withNewestEntries(own, { room, roomForReasons, projectId })
      return { filename, content }
    })
    .filter(({ content }) => content)
  const fromFiles = sections
    .map(({ filename, content }) => `## ${SECTION_TITLE[filename]}\n${withEndMarker(content)}`)
    .join('\n\n')
  const prompt = [agent?.systemPrompt.trim(), fromFiles].filter(Boolean).join('\n\n')
  const included = sections.map(({ filename }) => filename)
  const bytes = Buffer.byteLength(prompt)
  if (bytes > CONTEXT_WARN_BYTES) {
    console.warn(
      `[AgentContext] ${agent?.name ?? agentId} (${agentId.slice(0, 8)}) ${surface} context is ${bytes} bytes ` +
        `from ${included.join(', ')} — above the ${CONTEXT_WARN_BYTES}-byte notice threshold. Nothing was trimmed.`,
    )
  }
  return { prompt, fromFiles, included, bytes }
}
