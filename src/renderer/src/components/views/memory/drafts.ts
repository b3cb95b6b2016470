import { isDriven } from '../../../../shared/index.ts'
import { createValue } from '../../../lib/value.ts'

/** A note that isn't saved yet. */
export interface Draft {
  readonly title: string
  readonly body: string
  /** The project to which it will belong; null for the notes that all share. */
  readonly projectId: string | null
  /** Whether the chief is writing it. */
  readonly isChiefs: boolean
}

/**
 * The notes that are being written: the user's, and over it the chief's. The user's is kept while another view is
 * shown.
 */
const drafts = createValue<readonly Draft[]>([])

export const useDraft = () => drafts.useValue().at(-1)

const users = () => drafts.get().filter(({ isChiefs }) => !isChiefs)

/** Keeps the user's unfinished note for the next start. */
export const begunNote = {
  name: 'begun:note',
  now: () => users().find(draft => !isBlankDraft(draft)) ?? null,
  resume: (draft: Draft) => drafts.set([draft, ...drafts.get().filter(({ isChiefs }) => isChiefs)]),
  follow: drafts.follow,
}

/** Begins a note. The chief always gets an empty one, and the user goes on with theirs. */
export function beginDraft(projectId: string | null, isChiefs: boolean): void {
  if (!isChiefs && drafts.get().length > 0) return
  drafts.set([...users(), { title: '', body: '', projectId, isChiefs }])
}

export function changeDraft(part: Partial<Draft>): void {
  const last = drafts.get().at(-1)
  // If the user changes the chief's note, it becomes theirs.
  if (last) {
    const isChiefs = last.isChiefs && isDriven()
    drafts.set([...drafts.get().slice(0, -1), { ...last, ...part, isChiefs }])
  }
}

export const endDraft = (): void => drafts.set(drafts.get().slice(0, -1))

export const isBlankDraft = ({ title, body }: Draft): boolean => !`${title}${body}`.trim()

/** Has to be called when another view is shown. Only what the user has written is kept. */
export const leaveDrafts = (): void => drafts.set(users().filter(draft => !isBlankDraft(draft)))
