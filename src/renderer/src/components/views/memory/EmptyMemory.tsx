/*
 * Chooses one sentence for a memory without notes: results that still wait come first, then the
 * project, then the general case.
 */
import { counted } from '../../../lib/wording.ts'
import type { Notes } from './useNotes.ts'

interface EmptyMemoryProps {
  stats: Notes['stats']
  project: string | null
}

/** Says how the first note will come about. */
export function EmptyMemory({ stats: { stagingCount: waiting, hindrance }, project }: EmptyMemoryProps) {
  if (waiting > 0) {
    const results = `${counted(waiting, 'result waits', 'results wait')} to become notes.`
    // A known hindrance replaces the usual explanation; only null or undefined falls back to it.
    return `${results} ${hindrance ?? 'A model sums them up; what fails is tried again within the hour.'}`
  }
  if (project) return `What your agents find out for ${project} is noted here; New note adds one of your own.`
  return 'Your agents’ results are noted here once they are done; New note adds one of your own.'
}
