import { existsSync } from 'node:fs'
import type { MemoryManagerConfig } from '../../../../contract/index.ts'
import { markOfWork } from '../../../../contract/naming.ts'
import { isKept } from '../../../../contract/workOf.ts'
import { forUser } from '../../../frame/errors/index.ts'
import { getMemoryManagerConfig, isMemoryManagerPaused } from '../../../frame/settings/index.ts'
import { DEFAULT_WS_ID, sessionLog, writeWhenRoom } from '../../../frame/storage/index.ts'
import { inLine } from '../../../frame/work/index.ts'
import {
  answerWithFailover,
  isLimited,
  isUnanswered,
  objectIn,
  resolveProvider,
} from '../../../models/asking/index.ts'
import { getProvider, listProviders, PROVIDER_DISPLAY_NAMES } from '../../../models/providers/index.ts'
import { getAuthor, listAuthors } from '../../../records/agents/index.ts'
import { getTask } from '../../../records/tasks/index.ts'
import { resolveScopeForProject } from './folders.ts'
import { bothEnds, digestPrompt, MOST_RESULT } from './prompt.ts'
import { archiveStagingNote, listStagingNotes, type StagingNote, writeStagingNote } from './staging.ts'
import { titlesOf, writeVaultNote } from './vault.ts'

const CALLER = 'memoryManager'
/** A model that can't hold this much of a result makes no note of it. */
const LEAST_RESULT = 500

let failure: string | undefined

/** Why the last result couldn't become a note; nothing if it did. */
export const whyNoNote = (): string | undefined => failure

let loss: string | undefined

/** Why the last result couldn't even be kept for a note; nothing if it was. */
export const whyNotKept = (): string | undefined => loss

/**
 * Keeps the result of a finished task, once there is room for it. If the memory manager is set up, it then makes a note of it at
 * once. This never fails, since the task itself has succeeded.
 */
export function rememberTask(
  task: Omit<StagingNote, 'createdAt' | 'scope'>,
  projectId?: string | null,
): void {
  try {
    const createdAt = new Date().toISOString()
    const note = { ...task, createdAt, scope: resolveScopeForProject(projectId) }
    const wasThere = getTask(task.taskId) !== null
    writeWhenRoom(`the result of the task ${task.taskId}, for memory`, () => {
      // It can have been deleted for good while this has waited.
      if (wasThere && !getTask(task.taskId)) return
      const path = writeStagingNote(note)
      loss = undefined
      const config = readyManager()
      if (config) void processNewStagingNote(path, note, config)
    })
  } catch (error) {
    console.warn('[Memory] Staging failed:', error)
    loss = forUser(error, 'memory note')
  }
}

/** Makes notes that the last run has left behind. The start doesn't wait for them. */
export function processWaitingNotes(): void {
  processAllStagingNotes().catch(error => console.warn('[Memory] Startup processing failed:', error))
}

export async function processAllStagingNotes(): Promise<void> {
  const config = readyManager()
  if (!config) return
  for (const { path, note } of listStagingNotes()) await processNewStagingNote(path, note, config)
}

/**
 * Makes one note after the other, since each looks for connections to earlier ones. This never fails: a note that
 * couldn't be made is tried again later.
 */
const processNewStagingNote = (path: string, note: StagingNote, config: MemoryManagerConfig): Promise<void> =>
  inLine('memory notes', () => processNote(path, note, config))

async function processNote(path: string, note: StagingNote, config: MemoryManagerConfig): Promise<void> {
  // The note may have been made already, since it can be in the line twice. The user can also have paused the memory
  // manager.
  if (!existsSync(path) || isMemoryManagerPaused()) return
  try {
    // What the user has called wrong has a correction, which would stand beside it.
    if (!isFlagged(note) && !(await makeVaultNote(path, note, config))) return
    archiveStagingNote(path)
    failure = undefined
    sessionLog('MEMORY_PROCESSED', {
      manager: config.agentName,
      agent: note.agentName,
      taskId: note.taskId.slice(0, 8),
    })
  } catch (error) {
    console.warn('[MemoryManager] Failed to process note:', error)
    failure = forUser(error, 'memory note')
  }
}

const isFlagged = ({ taskId }: StagingNote): boolean => getTask(taskId)?.flagged === true

/** Answers whether that is done: its task may have been removed for good meanwhile. */
async function makeVaultNote(path: string, note: StagingNote, config: MemoryManagerConfig): Promise<boolean> {
  const { taskId, agentId, agentName, taskText, result, createdAt, scope } = note
  const mark = markOfWork(getTask(taskId))
  // Results of a local model are only shown to local models, even if none is running yet.
  const staysLocal = isLocal(note)
  // Read once: there can be thousands of notes.
  const limited = listAuthors(DEFAULT_WS_ID).filter(author => author.id !== agentId && isLimited(author))
  const hidden = limited.map(({ id }) => id)
  const titles = await titlesOf(
    scope,
    (earlier, workOf) => staysLocal || mayBeNamed(agentId, earlier, workOf, hidden),
  )
  // With thousands of notes that took a while. Nobody reads what was removed for good by then.
  if (!existsSync(path) || isMemoryManagerPaused()) return false
  const whose = { agent: getAuthor(agentId), providerId: note.providerId, staysLocal }
  let length = MOST_RESULT
  const messages = () =>
    [{ role: 'user', content: digestPrompt({ ...note, mark }, titles, config, length) }] as const
  const answer = await answerWithFailover(
    'text',
    { messages: messages(), maxTokens: 400 },
    {
      caller: CALLER,
      ...whose,
      checkMaterialChange: false,
      shorten(request) {
        length /= 2
        return length < LEAST_RESULT ? undefined : { ...request, messages: messages() }
      },
    },
  ).catch(error => {
    // It would decline, or think too long, each hour anew.
    if (isUnanswered(error)) return ''
    throw error
  })
  if (!existsSync(path)) return false
  if (isFlagged(note)) return true
  const read = objectIn(answer)
  // Asked again, a model that can't answer like this would only cost as much once more.
  const digest = typeof read === 'string' ? {} : read
  writeVaultNote({
    taskId,
    agentName,
    taskText,
    mark,
    summary: String(digest.summary || bothEnds(result, 400)),
    keyFacts: textsOf(digest.keyFacts) ?? [],
    tags: textsOf(digest.tags) ?? [agentName.toLowerCase()],
    connections: (textsOf(digest.connections) ?? []).filter(title => titles.includes(title)),
    managerName: config.agentName,
    createdAt,
    scope,
  })
  return true
}

/**
 * Whether another agent's provider may read a note's title. That is the text of a task, which may be kept from others:
 * if the task is gone, it is where it may be the work of one who is `hidden`.
 */
function mayBeNamed(agentId: string, taskId: string, workOf: string, hidden: readonly string[]): boolean {
  const task = getTask(taskId)
  if (!task) return !isKept(workOf, hidden)
  const by = getAuthor(task.agentId)
  const isFree = task.agentId === agentId || (by !== null && !isLimited(by))
  const { askedProviderId } = task.meta
  // One that was removed may have been on this computer.
  return isFree && (!askedProviderId || getProvider(askedProviderId)?.type === 'cloud')
}

const isLocal = ({ provider, isLocal }: StagingNote): boolean =>
  isLocal ??
  listProviders().some(({ vendor, type }) => type === 'local' && PROVIDER_DISPLAY_NAMES[vendor] === provider)

/** A list of texts from the model's answer; null if it gave none. */
const textsOf = (list: unknown): string[] | null =>
  Array.isArray(list) && list.every(entry => typeof entry === 'string') ? list : null

/** The memory manager's settings; null if it can't work, since it isn't set up, is paused, or has no model to ask. */
function readyManager(): MemoryManagerConfig | null {
  const config = getMemoryManagerConfig()
  if (isMemoryManagerPaused()) return null
  return config.onboardingComplete && resolveProvider('text', { caller: CALLER, agent: null }) ? config : null
}
