import type { CuAction, CuAim, CuTokens } from '../../../contract/index.ts'
import type { AddressableElement } from '../../frame/desktopAccess/index.ts'

export type { ApprovalDecision } from '../../../contract/index.ts'

// What a task has in common with the model that looks at the screen, and with the question to the user.

/**
 * Looks at the screen for one task and says what to do next. It keeps the conversation with the model, so each task has
 * a new one.
 */
export interface CuModelAdapter {
  capabilities(): CuModelCapabilities
  /** Ends a request that is under way, and refuses later ones. */
  setAbort(signal: AbortSignal): void
  startTask(goal: string, context: string): void
  /**
   * Fails with a sentence for the user when the model can't go on, such as after a refusal. `onWait` hears why it is waited
   * for, and null when it goes on.
   */
  nextAction(observation: CuObservation, onWait?: (why: string | null) => void): Promise<CuDecision>
  /** What has been used since the task began. */
  usage(): CuTokens
}

export interface CuModelCapabilities {
  readonly grounding: 'native-coordinates'
  readonly maxImageDim: number
  readonly costClass: 'frontier'
  readonly modelLabel: string
  readonly modelId: string
  readonly tier: number
}

/** What the model sees before each turn. */
export interface CuObservation {
  /** Absent where the target lists none. */
  readonly elements?: readonly ListedElement[]
  /** A PNG of the display that holds the target's window. */
  readonly screenshotB64: string
  readonly modelSpaceDims: { readonly width: number; readonly height: number }
  readonly ax: MeasuredState
  /** About the step before: a refusal, or what the user said. */
  readonly feedback?: string
  /** How many actions of the turn before were carried out, from its first one on. */
  readonly executedCount?: number
}

export type ListedElement = Pick<AddressableElement, 'ref' | 'role' | 'name'> & { readonly enabled?: boolean }

export interface MeasuredState {
  readonly frontmost: string | null
  readonly keyWindowTitle: string | null
  readonly modalPresent: boolean
  readonly focusedRole: string | null
  readonly focusedValue: string | null
}

/** How the model's last answer ends the task, in its own words. */
export type CuEnding = 'done' | 'question' | 'not done'

/** A text that ends with a question, in whatever script. Not every model says that it is one. */
export const ASKS = /[?？؟]["'”’»)*_\s]*$/

export type CuDecision =
  /** At least one. All coordinates are those of the screenshot. */
  | { readonly actions: readonly CuAction[]; readonly rationale?: string }
  | { readonly done: true; readonly result: string; readonly ending?: CuEnding | undefined }
  /** Nothing came that can be carried out, such as half an answer. The model is asked again, with this feedback. */
  | { readonly truncated: true; readonly rationale?: string; readonly feedback?: string }

/** What the user is asked about, beside the target's window. */
export interface ApprovalPayload {
  readonly iterationN: number
  readonly actionType: string
  /** Everything that is done once the user approves, in this order. */
  readonly actions: readonly CuAction[]
  /** The application as people call it. */
  readonly targetName: string
  readonly rationale: string
  /** Where the first action goes, if it is one of the pointer. */
  readonly aim?: CuAim | undefined
  readonly flags: readonly string[]
  /** Set where the action goes beyond what the task has declared. Without `allLabel`, it can't be allowed for good. */
  readonly escalation?: { readonly header: string; readonly allLabel?: string }
}
