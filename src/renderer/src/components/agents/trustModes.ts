import type { TrustMode } from '../../../../contract/index.ts'

export const MODES: Readonly<Record<TrustMode, string>> = {
  supervised: 'Supervised',
  semi: 'Semi',
  autonomous: 'Autonomous',
}

/** Explains each mode by when the agent asks the user. */
export const MEANINGS: Readonly<Record<TrustMode, string>> = {
  supervised: 'Asks you before each step of a workflow; in connected services, before each change.',
  semi: 'In workflows, asks you only before pictures, speech and videos.',
  autonomous: 'Asks you before no step of a workflow, and learns from mistakes by itself.',
}
