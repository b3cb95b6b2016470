import { randomUUID } from 'node:crypto'
import type { EducationWork } from '../../../contract/index.ts'
import { isPaused, requireUnpaused } from '../../agentWork/hr/index.ts'
import { ExplainedError, forUser } from '../../frame/errors/index.ts'
import { broadcastToRenderer } from '../../frame/messages/index.ts'
import { onSwitched } from '../../frame/settings/index.ts'
import { cancelTask, doWork, followWaits, waitOf } from '../../frame/work/index.ts'

/** Tells the pages that something about teaching has changed, so that they read it again. */
export const educationChanged = (): void => broadcastToRenderer('education:changed')

type About = Omit<EducationWork, 'id' | 'startedAt' | 'step' | 'error'>

export interface Progress {
  readonly signal: AbortSignal
  /** Says what is being done from now on. */
  readonly tell: (step: string) => void
}

const known = new Map<string, EducationWork>()

const isSame = (one: About, other: About) =>
  one.kind === other.kind &&
  one.agentId === other.agentId &&
  one.domain === other.domain &&
  one.curriculumId === other.curriculumId &&
  one.moduleOrder === other.moduleOrder

/**
 * Long work, of which the pages can tell how far it is, and why it has failed. The same isn't done twice at once.
 * `name` is what the user is asked about before the application ends.
 */
export async function runTeachingWork<T>(
  name: string,
  about: About,
  run: (progress: Progress) => Promise<T>,
): Promise<T> {
  requireUnpaused()
  const before = listWork().find(work => isSame(work, about))
  if (before && !before.error) throw new ExplainedError(`${name} is under way already.`)
  if (before) known.delete(before.id)

  const id = randomUUID()
  const startedAt = new Date().toISOString()
  const note = (step: string, error: string | null = null) => {
    known.set(id, { ...about, id, startedAt, step, error })
    educationChanged()
  }
  note('Beginning')
  return doWork({ name, taskId: id }, async signal => {
    try {
      const result = await run({ signal, tell: note })
      known.delete(id)
      return result
    } catch (error) {
      if (signal.aborted) known.delete(id)
      else note(known.get(id)?.step ?? '', forUser(error, name))
      throw error
    }
  }).finally(educationChanged)
}

export const listWork = (): EducationWork[] =>
  [...known.values()].map(work => ({ ...work, step: waitOf(work.id) ?? work.step }))

followWaits(id => known.has(id) && educationChanged())

// Paused, HR neither teaches nor reports.
onSwitched(() => {
  if (isPaused()) for (const { id, error } of known.values()) if (!error) cancelTask(id)
})

export function endWork(id: string): boolean {
  const isForgotten = Boolean(known.get(id)?.error) && known.delete(id)
  if (isForgotten) educationChanged()
  return isForgotten || cancelTask(id)
}
