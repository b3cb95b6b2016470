import type { CapabilityDescriptor } from './types.ts'

/**
 * What doesn't exist yet, by the controls that it will have on the page and by what it will run in the main process.
 * Whoever builds it takes its line out: the chief then reads of the capabilities that need it, and may use them.
 */
const TO_COME: readonly (readonly [what: string, needs: RegExp])[] = [
  [
    'Graduating an agent',
    /^teach\.(run-remediation|not-run-reason|declare-not-run|graduate|author-skill)$|^(failureChoice|spotCheck|trustProposal)\./,
  ],
]

/** What a control, or an executor by its kind, waits for; nothing when it can be there. */
export const toCome = (need: string): string | undefined => TO_COME.find(([, needs]) => needs.test(need))?.[0]

/** The first thing that a capability would need in vain. */
export const missingPart = ({ steps, emit }: CapabilityDescriptor): string | undefined =>
  [...steps.map(step => step.controlId), emit ?? ''].map(toCome).find(Boolean)
