import type { AcquisitionCandidate } from '../../../../../contract/index.ts'
import { messageOf, useRequest } from '../../../../shared/index.ts'
import { createValue } from '../../../lib/value.ts'
import { useApprovalChanges } from '../../work/approvals.ts'

/** Under way, or why it has failed. */
type Attempt = { readonly error: string | null }

/**
 * The installations by agent and skill. They are kept here since the same card can stand in the chat and in the
 * approvals.
 */
const attempts = createValue<Readonly<Record<string, Attempt>>>({})

const note = (key: string, attempt: Attempt | undefined) => {
  const { [key]: _, ...others } = attempts.get()
  attempts.set(attempt ? { ...others, [key]: attempt } : others)
}

export type InstallState = 'new' | 'installing' | 'installed' | 'failed'

/** Which of the found skills an agent has, and how to give it more of them. */
export function useInstalls(agentId: string, since: string) {
  const all = attempts.useValue()
  const skills = useRequest(() => (agentId ? window.tavik.skillsLib.list(agentId) : []), [agentId])
  useApprovalChanges(skills.again)

  const keyOf = ({ id }: AcquisitionCandidate) => `${agentId} ${id}`
  const stateOf = (candidate: AcquisitionCandidate): InstallState => {
    const attempt = all[keyOf(candidate)]
    if (attempt) return attempt.error === null ? 'installing' : 'failed'
    const has = skills.value?.some(
      ({ skillId, installedAt }) => skillId === candidate.id && installedAt >= since,
    )
    return has ? 'installed' : 'new'
  }

  return {
    stateOf,
    errorOf: (candidate: AcquisitionCandidate) => all[keyOf(candidate)]?.error,
    /** Installs the version that was shown, even if the source has another one by now. */
    async install(candidate: AcquisitionCandidate): Promise<void> {
      const { sourceName, id, pinnedCommit } = candidate
      const key = keyOf(candidate)
      if (!agentId || ['installing', 'installed'].includes(stateOf(candidate))) return
      note(key, { error: null })
      try {
        await window.tavik.skillsLib.install(agentId, sourceName, id, pinnedCommit ?? undefined)
        await skills.again()
        note(key, undefined)
      } catch (error) {
        note(key, { error: messageOf(error) })
      }
    },
  }
}
