import type { Task } from '../../../../../contract/index.ts'
import type { Palette } from '../../../palette.ts'

/** What a button does answers a promise; a refusal in it is shown in the sheet. */
export interface TaskDetailProps {
  readonly task: Task | null
  readonly agentName: string
  readonly C: Pick<Palette, 'blue' | 'green' | 'amber' | 'cyan' | 'text' | 'textD'>
  onClose(): void
  onPreviewArtifact(path: string): unknown
  onDraftGenerate?(task: Task): unknown
  onDraftRefine?(task: Task, refinement: string): unknown
  onDraftCancel?(task: Task): unknown
  onRetry?(task: Task): unknown
  onFlagIncorrect?(task: Task, reason: string | null): unknown
}

/** Runs what a button does, and keeps its failure for the sheet to show. */
export type Act = (work: () => unknown) => unknown
