import type { CurriculumRow } from '../../contract/index.ts'

/** Education isn't part of the system yet, so no agent has a curriculum. */
export const listCurricula = (_agentId?: string): CurriculumRow[] => []
