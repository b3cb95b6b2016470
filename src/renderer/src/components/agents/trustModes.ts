/*
 * Gives each trust mode its name and an explanation for the user, both shown by TrustRows.
 */
import type { TrustMode } from '../../../../contract/index.ts'

/**
 * The select offers the modes in this order, and the Record type demands a name for each mode.
 */
export const MODES: Readonly<Record<TrustMode, string>> = {
  supervised: 'Supervised',
  semi: 'Semi',
  autonomous: 'Autonomous',
}

/** Explains each mode by when the agent asks the user. */
export const MEANINGS: Readonly<Record<TrustMode, string>> = {
  supervised:
    'In workflows, asks you before each step, or each change in a service. In tasks, before changes that you haven’t allowed.',
  semi: 'In workflows, asks you before pictures, speech and videos. In services, before changes that you haven’t allowed.',
  autonomous:
    'Begins each step of a workflow unasked, and learns from mistakes by itself. In services, asks before changes that you haven’t allowed.',
}
