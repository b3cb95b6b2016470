/*
 * Declares the capabilities that add to what the agents can do or know: finding skills, recording
 * knowledge for another agent, and recording facts about the user. They are data without steps,
 * each carried out by the executor that emit names. Each has its own destination: the Approvals
 * view, the named agent's knowledge file, or the profile that every future conversation reads. No
 * row is gated, yet a call isn't always the last word: the user still decides on each skill found,
 * and agent.curate can come back gated, which means that nothing is recorded yet.
 */
import { optional, param } from '../rows/parts.ts'
import type { CapabilityDescriptor } from '../types.ts'
import { notes } from './notes.ts'

/**
 * Both parameters of profile.update are optional because it covers three cases: fact alone adds,
 * fact with noLongerTrue replaces, and noLongerTrue alone removes. Making either one required
 * would rule out one of them. The agent is typed differently in two rows: search_skills takes an
 * optional 'agentRef', while agent.curate requires a plain string that may be a name or an id.
 * sourceUrl stays optional because the knowledge need not come from a web page.
 */
export const KNOWLEDGE_ROWS: readonly CapabilityDescriptor[] = [
  {
    id: 'search_skills',
    title: 'Search skills',
    description:
      'Searches the skill catalogues for a capability that is missing and places the candidates in the Approvals view, where the user decides on each skill. It also finds out whether the agent should rather be taught that, and then leads there.',
    gate: 'none',
    effect: 'shows',
    emit: 'skillAcquisition',
    params: [
      param('query', 'string', 'two to six words that describe the capability sought'),
      optional(param('agent', 'agentRef', 'the agent that the skills are for')),
    ],
    steps: [],
  },
  {
    id: 'agent.curate',
    title: "Add to an agent's knowledge",
    description:
      "Records lasting knowledge in another agent's own knowledge file, so that the agent has it from then on. You don't write the file yourself: the HR agent does. Use it for lasting facts about the user's business, processes, products or customers that a particular agent should know. When you read the fact with web.read, pass that page as sourceUrl.",
    gate: 'none',
    effect: 'adds',
    read: false,
    emit: 'agentCurate',
    params: [
      param('agentName', 'string', 'the agent that should know it, by name or id'),
      param('content', 'string', 'the knowledge, in full sentences as that agent should later read it'),
      optional(
        param('sourceUrl', 'string', 'the full https address of the page it was read from, if there is one'),
      ),
    ],
    steps: [],
    promptNotes: notes('agent.curate notes:', [
      'It is for lasting knowledge, not for a one-off task.',
      "It writes the named agent's knowledge, never your own notes or the global memory. For the user's own memory use memory.write.",
      'Say what was recorded and for whom.',
      "The entry is stamped as coming through you, not as the user's own words. You can't change that stamp.",
      'A gated result means: not recorded, waiting for approval. Report it as waiting, never as done.',
      'Report an error plainly, with its reason.',
    ]),
  },
  {
    id: 'profile.update',
    title: 'Record a fact about the user',
    description:
      'Adds one durable fact that the user has just stated about themselves (where they live, what they prefer, how to address them) to your profile of the user, which is read into every future conversation. Only what the user said, and one short fact in each call. It also replaces or removes a recorded fact that is no longer true.',
    gate: 'none',
    effect: 'adds',
    emit: 'profileUpdate',
    params: [
      optional(
        param('fact', 'string', 'one short, self-contained sentence that the user stated about themselves'),
      ),
      optional(
        param(
          'noLongerTrue',
          'factRef',
          'the recorded fact that it replaces, as it stands in the profile; without a new fact that one is only removed',
        ),
      ),
    ],
    steps: [],
    promptNotes: notes('profile.update notes:', [
      'Record a fact in the same turn in which the user states it.',
      'When the user corrects a recorded fact or wants it forgotten, name it as noLongerTrue. Otherwise it stays beside the new one. What else it says and still holds belongs into the new fact.',
      'Never record what you only infer.',
      'Never record secrets such as passwords or keys.',
      'The user sees everything recorded under Settings → Profile, so say what you recorded.',
    ]),
  },
]
