import type {
  CapabilityProposal,
  ChiefActionRecord,
  CuTaskProposal,
  SkillAcquisitionResult,
} from '../../../contract/index.ts'

interface Said {
  /** The reply as the user reads it. */
  readonly content: string
  /** What was carried out, without the action with which the turn ended. */
  readonly actions: readonly ChiefActionRecord[]
}

/** How a turn has ended. */
export type ChiefTurnResult = Said &
  (
    | { readonly type: 'text' }
    | { readonly type: 'proposal'; readonly proposal: CapabilityProposal }
    | { readonly type: 'cu_task'; readonly cuTask: CuTaskProposal }
    | { readonly type: 'skill_acquisition'; readonly acquisition: SkillAcquisitionResult }
  )
