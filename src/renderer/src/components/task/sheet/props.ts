import type { Task } from '../../../../../contract/index.ts'
import type { Palette } from '../../../palette.ts'

/** The functions for the buttons return promises. If one rejects, the sheet shows the error. */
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

/** Runs the action of a button. If it fails, the sheet shows the error. */
export type Act = (work: () => unknown) => unknown
