import { type CapabilityDescriptor, effectOf } from '../catalogue/index.ts'

/** What an action could do for strangers once the chief has read what they wrote. */
export type Risk =
  /** Reads, searches, shows or stops, or comes to nothing without the user's press. */
  | 'none'
  /** Goes to addresses, which can carry away what the chief knows. */
  | 'address'
  /** Writes down what the chief or an agent reads again and again. */
  | 'words'
  /** Changes what runs without the user. */
  | 'workflow'
  /** Lasts or leaves in another way. */
  | 'other'

const SPECIAL: Readonly<Record<string, Risk>> = {
  'web.read': 'address',
  'web.open': 'address',
  'memory.write': 'words',
  'profile.update': 'words',
  'agent.curate': 'words',
  // The user sees the result before anything is done with it.
  'workflow.generate': 'none',
  'app.optimize-prompt-with-ai-magic-wand': 'none',
  computer_use_task: 'none',
  // This only sends a word to the service.
  'provider.test': 'none',
}

/** An action that says nothing about its effect counts as a change. */
export function riskOf(descriptor: CapabilityDescriptor): Risk {
  const { id, steps } = descriptor
  const special = SPECIAL[id]
  if (special) return special
  const isHarmless = ['reads', 'shows', 'stops'].includes(effectOf(descriptor)) || steps.at(-1)?.handoff
  if (isHarmless) return 'none'
  return id.startsWith('workflow.') ? 'workflow' : 'other'
}

/** For these controls, a question couldn't say what they do. The capabilities here do the same, and can. */
export const INSTEAD: Readonly<Record<string, string>> = {
  'app.play-click-2': 'task.dispatch',
  'teach.source': 'curriculum.source',
  'skillAcq.ctrl': 'curriculum.source',
}
