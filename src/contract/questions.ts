import type { ProposalDetail } from './chief.ts'

/** What an agent is about to do in a service, as the user is asked about it. Each value stands whole beside its name. */
export interface ActionQuestion {
  /** Who is about to do what. */
  readonly title: string
  /** Where it is done, and at whose word. */
  readonly about: readonly ProposalDetail[]
  /** What it is done with. The service may have named these fields, so they never stand among those above. */
  readonly fields: readonly ProposalDetail[]
  /** What else the user should know, in sentences of our own. */
  readonly remarks: readonly string[]
}

/** The same in a box of its own, in which tasks ask. */
export interface BoxQuestion extends ActionQuestion {
  /** What the user can tick; absent if they are asked each time. */
  readonly tick?: string
}

export interface BoxAnswer {
  readonly isAgreed: boolean
  readonly isTicked: boolean
}

export interface QuestionRequests {
  /** What the box that asks this is about. */
  'question:get': () => BoxQuestion | null
}

export interface QuestionReports {
  /** The box can be shown. `missing` tells by how many pixels it would have to be higher to show everything at once. */
  'question:drawn': (missing: number) => void
  'question:answer': (answer: BoxAnswer) => void
}
