// biome-ignore-all lint/suspicious/noTemplateCurlyInString: a call fills the placeholders in
import type { CapabilityDescriptor } from '../types.ts'
import { choice, fill, fillIfGiven, leaveToUser, optional, param, press, waiting } from './parts.ts'

/**
 * Describes how curricula are sourced, run, judged and finished, as rows that work either in the
 * teach view or in the Approvals view. In the teach view a curriculum is selected first, and the
 * buttons after it apply to that selection; in the Approvals view the control id itself names the
 * item that waits. Rows that start a run state `starts`, because the work goes on after the last
 * press. Decisions such as graduating, ratifying or rejecting end in `leaveToUser`, state no
 * effect and so come out as `shows`. The parameter declared here is for curricula picked in the
 * teach view.
 */
const curriculum = param('curriculum', 'curriculumRef', 'the curriculum, by its domain, its agent or its id')

/**
 * Used for ratifying and rejecting. It keeps the name `curriculum`, because the control ids of
 * those rows hold `${curriculum}`, but has a reference type of its own, so that it stands for a
 * proposed curriculum. `waiting` leaves it required and also sets `mayBeEmpty`: a call with an
 * empty value is accepted and means the only proposal that waits. A row should declare this or
 * `curriculum`, not both, as the two share one name.
 */
const proposed = waiting(
  'curriculum',
  'proposedCurriculumRef',
  'the proposed curriculum, by its domain, its agent or its id; empty if only one waits',
)

/**
 * Opening steps of the rows that act on a selected curriculum, spread in before their own. A row
 * that uses them has to declare the `curriculum` parameter, or the placeholder has nothing to be
 * filled with. They must come first: ids such as `teach.run-module` and `teach.graduate` name no
 * curriculum, so without the selection the press would not be tied to the one asked for. Spreading
 * copies only the references, so the same two step objects sit in all six rows and must not be
 * altered for one of them. `curriculum.read` spells the presses out because its checkpoints
 * differ.
 */
const toCurriculum = [
  press('app.play-click-3.teach', 'teach-open'),
  press('teach.curriculum.${curriculum}', 'selected'),
]

/**
 * A missing `moduleOrder` drops its step, so `curriculum.runModule` goes from four steps to three
 * and the view's own offer stands. A rejection without a reason likewise goes straight from the
 * Approvals view to the button. The values of some choices are parts of control ids and not just
 * labels: `graduate-narrowed` leads to `failureChoice.graduate-narrowed.${module}`, and `decline`
 * to `trustProposal.decline.${proposal}`. Changing such a value changes which control is looked
 * for. `curriculum.declareModuleNotRun` fills in the reason before the handoff, so that only the
 * recording is left to the user.
 */
export const EDUCATION_ROWS: readonly CapabilityDescriptor[] = [
  {
    id: 'teach.view',
    title: 'View curricula',
    description: 'Opens the teach view and reads the curricula with their status.',
    gate: 'none',
    read: true,
    params: [],
    steps: [press('app.play-click-3.teach', 'teach')],
  },
  {
    id: 'curriculum.read',
    title: 'Read a curriculum',
    description: 'Selects the curriculum in the teach view and reads its modules and state.',
    gate: 'none',
    read: true,
    params: [curriculum],
    steps: [press('app.play-click-3.teach'), press('teach.curriculum.${curriculum}', 'curriculum')],
  },
  {
    id: 'curriculum.source',
    title: 'Source a curriculum',
    description:
      'Opens the teach view and starts sourcing a curriculum of the domain for the agent. Sourcing is started, not complete: the proposed curriculum appears later in the Approvals view.',
    gate: 'none',
    effect: 'starts',
    params: [
      param('agent', 'agentRef', 'the agent that is to learn, by name or id'),
      param('domain', 'string', 'what it is to learn'),
    ],
    steps: [
      press('app.play-click-3.teach', 'teach-open'),
      fill('teach.agent', 'agent'),
      fill('teach.domain', 'domain', 'filled'),
      press('teach.source', 'started', 'starts async curriculum sourcing; not complete this turn'),
    ],
  },
  {
    id: 'curriculum.runModule',
    title: 'Run a curriculum module',
    description:
      'Selects the curriculum in the teach view and starts a run of one of its modules. The run is started, not complete.',
    gate: 'none',
    effect: 'starts',
    params: [
      curriculum,
      optional(param('moduleOrder', 'number', "the module's number; left out, the one that the view offers")),
    ],
    steps: [
      ...toCurriculum,
      fillIfGiven('teach.module-order', 'moduleOrder'),
      press('teach.run-module', 'started', 'starts an async module run'),
    ],
  },
  {
    id: 'curriculum.runScenarios',
    title: 'Run scenario evaluation',
    description:
      'Selects the curriculum in the teach view and has its agent examined on the current module, once it has passed the quiz. It is started, not complete.',
    gate: 'none',
    effect: 'starts',
    params: [curriculum],
    steps: [
      ...toCurriculum,
      press('teach.run-scenarios', 'started', 'starts async scenario evaluation on the current module run'),
    ],
  },
  {
    id: 'curriculum.runRemediation',
    title: 'Run remediation',
    description:
      'Selects the curriculum in the teach view and has its agent practise what it failed on in the current module. It is started, not complete.',
    gate: 'none',
    effect: 'starts',
    params: [curriculum],
    steps: [
      ...toCurriculum,
      press('teach.run-remediation', 'started', 'starts async remediation on the current module run'),
    ],
  },
  {
    id: 'curriculum.declareModuleNotRun',
    title: 'Declare a module not-run',
    description:
      'Leads the user to the current module of the curriculum in the teach view, with the reason why it cannot be run filled in. Recording it is left to them.',
    gate: 'none',
    params: [curriculum, param('reason', 'string', 'why the module cannot be run')],
    steps: [
      ...toCurriculum,
      fill('teach.not-run-reason', 'reason', 'reason'),
      leaveToUser('teach.declare-not-run', 'you declare it not run'),
    ],
  },
  {
    id: 'curriculum.graduate',
    title: 'Graduate a curriculum',
    description:
      'Leads the user to the button that graduates a curriculum. Pressing it is left to them, and refused while a module is not settled.',
    gate: 'none',
    params: [curriculum],
    steps: [...toCurriculum, leaveToUser('teach.graduate', 'you graduate the agent')],
  },
  {
    id: 'curriculum.authorSkill',
    title: 'Author a graduation skill',
    description:
      'Leads the user to the button with which HR writes the skill that a graduated agent takes from its curriculum. Pressing it is left to them.',
    gate: 'none',
    params: [curriculum],
    steps: [...toCurriculum, leaveToUser('teach.author-skill', 'you have the skill written')],
  },
  {
    id: 'curriculum.ratify',
    title: 'Ratify a curriculum',
    description:
      'Opens the Approvals view and stops at the buttons that ratify a proposed curriculum; the user chooses one of its two paths and presses its button.',
    gate: 'none',
    params: [proposed],
    steps: [
      press('app.play-click-3.approvals', 'approvals'),
      leaveToUser('curriculumGate.ratify.${curriculum}', 'you choose the path that the agent learns on'),
    ],
  },
  {
    id: 'curriculum.reject',
    title: 'Reject a curriculum',
    description:
      'Opens the Approvals view, writes down the reason and stops at the button that rejects a proposed curriculum; the user presses it.',
    gate: 'none',
    params: [proposed, optional(param('reason', 'string', 'why it is rejected'))],
    steps: [
      press('app.play-click-3.approvals', 'approvals'),
      fillIfGiven('curriculumGate.rejection-reason-optional.${curriculum}', 'reason'),
      leaveToUser('curriculumGate.reject.${curriculum}', 'rejects the curriculum — you decide'),
    ],
  },
  {
    id: 'curriculum.decideFailure',
    title: 'Decide a module failure',
    description:
      'Leads the user to a choice in the Approvals view: how a curriculum goes on after a failed module. Pressing it is left to them.',
    gate: 'none',
    params: [
      waiting(
        'module',
        'failedModuleRef',
        'the failed module, by its subject, its agent or its id; empty if only one waits',
      ),
      choice(
        'choice',
        ['retrain-this-module-only', 'retrain-whole-curriculum', 'graduate-narrowed'],
        'how the curriculum goes on',
      ),
    ],
    steps: [
      press('app.play-click-3.approvals', 'approvals'),
      leaveToUser('failureChoice.${choice}.${module}', 'you decide'),
    ],
  },
  {
    id: 'spotcheck.submit',
    title: 'Submit spot-check scores',
    description:
      'Leads the user to the pending spot-check in the Approvals view. They score the answer and submit the scores themselves. There is one only after they have pressed "Score it" in the teach view, below an examined module.',
    gate: 'none',
    params: [
      waiting(
        'check',
        'spotCheckRef',
        'the spot-check, by its subject, its agent or its id; empty if only one waits',
      ),
    ],
    steps: [
      press('app.play-click-3.approvals', 'approvals'),
      leaveToUser('spotCheck.submit-my-scores.${check}', 'you score the answer'),
    ],
  },
  {
    id: 'trust.resolve',
    title: 'Resolve a trust proposal',
    description:
      'Leads the user to the trust proposal of a graduated agent in the Approvals view. Ratifying or declining it is left to them.',
    gate: 'none',
    params: [
      waiting(
        'proposal',
        'trustProposalRef',
        'the trust proposal, by what was learnt, by whom or its id; empty if only one waits',
      ),
      choice('decision', ['ratify', 'decline'], 'what the user decided'),
    ],
    steps: [
      press('app.play-click-3.approvals', 'approvals'),
      leaveToUser('trustProposal.${decision}.${proposal}', 'you decide'),
    ],
  },
]
