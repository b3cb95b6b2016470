// biome-ignore-all lint/suspicious/noTemplateCurlyInString: a call fills the placeholders in
import type { CapabilityDescriptor } from '../types.ts'
import { choice, fill, fillIfGiven, leaveToUser, optional, param, press } from './parts.ts'

const curriculum = param('curriculum', 'curriculumRef', 'the curriculum, by its domain or id')

const toCurriculum = [
  press('app.play-click-3.teach', 'teach-open'),
  press('teach.curriculum.${curriculum}', 'selected'),
]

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
      'Opens the teach view and starts remediation of the current module run after a failure. It is started, not complete.',
    gate: 'none',
    params: [],
    steps: [
      press('app.play-click-3.teach', 'teach-open'),
      press('teach.run-remediation', 'started', 'starts async remediation on the current module run'),
    ],
  },
  {
    id: 'curriculum.declareModuleNotRun',
    title: 'Declare a module not-run',
    description:
      'Selects the curriculum in the teach view and records that its current module cannot be run, with the reason.',
    gate: 'none',
    params: [curriculum, param('reason', 'string', 'why the module cannot be run')],
    steps: [
      ...toCurriculum,
      fill('teach.not-run-reason', 'reason', 'reason'),
      press('teach.declare-not-run', 'declared'),
    ],
  },
  {
    id: 'curriculum.graduate',
    title: 'Graduate a curriculum',
    description:
      'Selects the curriculum in the teach view and graduates it. Refused while its preconditions are not met.',
    gate: 'none',
    params: [curriculum],
    steps: [...toCurriculum, press('teach.graduate', 'graduated')],
  },
  {
    id: 'curriculum.authorSkill',
    title: 'Author a graduation skill',
    description:
      'Selects a graduated curriculum in the teach view and writes the skill that its agent takes from it.',
    gate: 'none',
    params: [curriculum],
    steps: [...toCurriculum, press('teach.author-skill', 'authored')],
  },
  {
    id: 'curriculum.ratify',
    title: 'Ratify a curriculum',
    description:
      'Opens the Approvals view and stops at the buttons that ratify a proposed curriculum; the user chooses one of its two paths and presses its button.',
    gate: 'none',
    params: [],
    steps: [
      press('app.play-click-3.approvals', 'approvals'),
      leaveToUser('curriculumGate.ratify', 'you choose the path that the agent learns on'),
    ],
  },
  {
    id: 'curriculum.reject',
    title: 'Reject a curriculum',
    description:
      'Opens the Approvals view, writes down the reason and stops at the button that rejects a proposed curriculum; the user presses it.',
    gate: 'none',
    params: [optional(param('reason', 'string', 'why it is rejected'))],
    steps: [
      press('app.play-click-3.approvals', 'approvals'),
      fillIfGiven('curriculumGate.rejection-reason-optional', 'reason'),
      leaveToUser('curriculumGate.reject', 'rejects the curriculum — you decide'),
    ],
  },
  {
    id: 'curriculum.decideFailure',
    title: 'Decide a module failure',
    description:
      "Opens the Approvals view and decides how a curriculum goes on after a failed module. It is recorded as the user's decision, so it runs only once the user has approved it.",
    gate: 'propose',
    params: [
      choice(
        'choice',
        ['retrain-this-module-only', 'retrain-whole-curriculum', 'graduate-narrowed'],
        'how the curriculum goes on',
      ),
    ],
    steps: [press('app.play-click-3.approvals', 'approvals'), press('failureChoice.${choice}', 'decided')],
  },
  {
    id: 'spotcheck.submit',
    title: 'Submit spot-check scores',
    description:
      'Opens the Approvals view and submits the scores that the user entered in the pending spot-check. It runs only once the user has approved it.',
    gate: 'propose',
    params: [],
    steps: [
      press('app.play-click-3.approvals', 'approvals'),
      press('spotCheck.submit-my-scores', 'submitted'),
    ],
  },
  {
    id: 'trust.resolve',
    title: 'Resolve a trust proposal',
    description:
      "Opens the Approvals view and ratifies or declines the trust proposal of a graduated agent. It is recorded as the user's decision, so it runs only once the user has approved it.",
    gate: 'propose',
    params: [choice('decision', ['ratify', 'decline'], 'what the user decided')],
    steps: [press('app.play-click-3.approvals', 'approvals'), press('trustProposal.${decision}', 'resolved')],
  },
]
