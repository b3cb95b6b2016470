import type { CapabilityDescriptor } from './types.ts'

/** Controls of screens that don't exist yet. Whoever builds a screen takes its line out. */
const SCREENS: readonly (readonly [screen: string, controls: RegExp])[] = [
  ['The workflow editor', /^(workflows|canvas)\./],
  ['The teach view', /^teach\./],
  ['The approvals view', /^(approvals|curriculumGate|failureChoice|spotCheck|trustProposal|skillAcq)\./],
  ['The library of skills', /^skillLib\./],
  ['The connections tab', /^settings\.(test|remove-2)\./],
  ['The workspace tab', /^settings\.(switch-relaunches|remove-from-registry|destroy-files)\./],
  ['The card of a computer-use task', /^cuTask\./],
  ['Meeting Mode', /^chief\.meeting-start$/],
]

/** The screen that a control waits for; nothing for one that can be there. */
export const screenToCome = (controlId: string): string | undefined =>
  SCREENS.find(([, controls]) => controls.test(controlId))?.[0]

/** The first screen that a capability would need in vain. */
export const missingScreen = ({ steps }: CapabilityDescriptor): string | undefined =>
  steps.map(step => screenToCome(step.controlId)).find(Boolean)
