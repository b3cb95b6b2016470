import { isDriven } from '../../../../shared/index.ts'
import { createValue } from '../../../lib/value.ts'

/** A note that is being written. */
export interface Draft {
  readonly title: string
  readonly body: string
  /** Where it is filed; null is the vault that all share. */
  readonly projectId: string | null
  /** The chief writes it. */
  readonly isChiefs: boolean
}

/** The user's, and over it the chief's. What the user has begun outlives a look at another view. */
const drafts = createValue<readonly Draft[]>([])

export const useDraft = () => drafts.useValue().at(-1)

const users = () => drafts.get().filter(({ isChiefs }) => !isChiefs)

/** The user's note, for the next start. */
export const begunNote = {
  name: 'begun:note',
  now: () => users().find(draft => !isBlank(draft)) ?? null,
  resume: (draft: Draft) => drafts.set([draft, ...drafts.get().filter(({ isChiefs }) => isChiefs)]),
  follow: drafts.follow,
}

/** The chief begins with an empty one; the user goes on with theirs. */
export function beginDraft(projectId: string | null, isChiefs: boolean): void {
  if (!isChiefs && drafts.get().length > 0) return
  drafts.set([...users(), { title: '', body: '', projectId, isChiefs }])
}

export function changeDraft(part: Partial<Draft>): void {
  const last = drafts.get().at(-1)
  // What the user touches is theirs.
  if (last) {
    const isChiefs = last.isChiefs && isDriven()
    drafts.set([...drafts.get().slice(0, -1), { ...last, ...part, isChiefs }])
  }
}

export const endDraft = (): void => drafts.set(drafts.get().slice(0, -1))

export const isBlank = ({ title, body }: Draft): boolean => !`${title}${body}`.trim()

/** When the view goes, only what the user has written stays. */
export const leaveDrafts = (): void => drafts.set(users().filter(draft => !isBlank(draft)))
