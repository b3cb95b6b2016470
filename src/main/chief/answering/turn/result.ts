import type {
  CapabilityProposal,
  ChiefActionRecord,
  ChiefEvent,
  CuTaskProposal,
  SkillAcquisitionResult,
} from '../../../../contract/index.ts'

interface Said {
  /** The reply as the user reads it. */
  readonly content: string
  /** What the reply means beyond its words. */
  readonly event?: ChiefEvent
  /** What was carried out, without the action with which the turn ended. */
  readonly actions: readonly ChiefActionRecord[]
  /** A remark if the user has asked for something and nothing was done. */
  readonly undone?: string
  /** The agents whose work was read for it. */
  readonly workOf?: string
}

/** How a turn has ended. */
export type ChiefTurnResult = Said &
  (
    | { readonly type: 'text' }
    | { readonly type: 'proposal'; readonly proposal: CapabilityProposal }
    | { readonly type: 'cu_task'; readonly cuTask: CuTaskProposal }
    | { readonly type: 'skill_acquisition'; readonly acquisition: SkillAcquisitionResult }
  )
