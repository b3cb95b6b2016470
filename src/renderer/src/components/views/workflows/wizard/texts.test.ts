/*
 * Pins the wording and the checks that surround the generation of a workflow: the brief, the plan
 * as text, the comparison of a draft with its plan, the trigger warnings and the draft's name. The
 * helpers build only the parts of a plan, context or draft that these checks need, hence the
 * casts. Long texts are compared in full, so a change of wording has to be made here, too.
 */
import { expect, test } from 'vitest'
import type {
  GeneratorContext,
  PlanSummary,
  Workflow,
  WorkflowDraft,
} from '../../../../../../contract/index.ts'
import { briefOf, checkConsistency, formatPlanAsText, nameOfDraft, triggerFinding } from './texts.ts'

const planned = (name: string, agentName: string | null, capabilityName: string | null = null) => ({
  name,
  action: `${name} it`,
  agentName,
  capabilityName,
})
/**
 * The second step has neither agent nor tool, and toolsUsed is empty, so one plan covers both the
 * filled and the bare forms.
 */
const plan: PlanSummary = {
  description: 'Answers mails.',
  triggerType: 'scheduled',
  triggerDisplay: 'Scheduled: daily 09:00',
  triggerNote: 'Nothing can watch for mails.',
  steps: [planned('Read', 'Juno', 'messages.list'), planned('Write', null)],
  toolsUsed: [],
}
const context = {
  agents: [
    { id: 'j', name: 'Juno' },
    { id: 'o', name: 'Otto' },
  ],
} as unknown as GeneratorContext
/**
 * Makes one step for each agent id given; null stands for a step without an agent.
 */
const draftOf = (trigger: Partial<WorkflowDraft['trigger']>, ...agentIds: readonly (string | null)[]) =>
  ({
    trigger: { scheduleCron: null, targetWorkflowId: null, ...trigger },
    steps: agentIds.map(agentId => ({ agentId })),
  }) as unknown as WorkflowDraft

test('the brief has the user’s own words, and every answer that there is', () => {
  // The blank answer must not appear in the brief, not even as a question.
  const answers = { 'Who writes?': 'Clients', 'How often?': ' ', 'Where to?': 'The log' }
  const words = { description: 'Answer mails', answers }
  expect(briefOf(words, 'Answer mails', 'Name: Mails')).toBe(
    'Name: Mails\n\n---\nUser wants to: Answer mails\n\nAdditional details:\n- Who writes?: Clients\n- Where to?: The log',
  )
  // Here the text differs from the user's description, and the brief has to carry both.
  expect(briefOf({ ...words, answers: {} }, '1. Read. 2. Answer.')).toBe(
    "1. Read. 2. Answer.\n\nIn the user's own words:\nAnswer mails",
  )
})

test('the plan that binds the draft reads as the user has seen it', () => {
  expect(formatPlanAsText(plan)).toBe(`Summary: Answers mails.
Trigger: Scheduled: daily 09:00 (Nothing can watch for mails.)

Steps:
1. Read: Read it [Agent: Juno] [Tool: messages.list]
2. Write: Write it

Tools used: none`)
})

test('a draft is compared with what the user has agreed to', () => {
  // The plan left the second step without an agent, so assigning Otto there is no difference.
  expect(checkConsistency(plan, draftOf({ type: 'scheduled' }, 'j', 'o'), context)).toEqual([])
  // The third step has no counterpart in the plan and shows up only in the count. The second has
  // no agent on either side and gives no finding.
  expect(checkConsistency(plan, draftOf({ type: 'manual' }, 'o', null, 'j'), context)).toEqual([
    'Plan had 2 step(s), draft produced 3',
    'Trigger: plan approved "scheduled", draft produced "manual"',
    'Step 1 "Read": plan said "Juno", draft assigned "Otto"',
  ])
})

test('a trigger that would start nothing is named', () => {
  const daily = { type: 'scheduled', scheduleCron: 'daily 09:00' } as const
  const kept = { status: 'draft', triggerType: 'scheduled', scheduleCron: 'daily 09:00' } as Workflow
  const watching = { status: 'active', triggerType: 'external_event', scheduleCron: null } as Workflow
  expect(triggerFinding(draftOf(daily), null)).toEqual([])
  // The stored workflow already has this very schedule, so there is nothing to warn of; a manual
  // draft against the same workflow does give a finding.
  expect(triggerFinding(draftOf(daily), kept)).toEqual([])
  expect(triggerFinding(draftOf({ type: 'manual' }), kept)).toEqual([
    expect.stringContaining('keeps the trigger'),
  ])
  expect(triggerFinding(draftOf(daily), { ...kept, status: 'active' })).toEqual([])
  expect(triggerFinding(draftOf({ type: 'manual' }), watching)).toEqual([
    expect.stringContaining('choose that in its trigger'),
  ])
  expect(triggerFinding(draftOf({ type: 'workflow', targetWorkflowId: 'Mails' }), null)).toEqual([
    expect.stringContaining('open "Mails"'),
  ])
})

test('a draft is named after the start of its description', () => {
  // Line breaks become spaces and the ends are trimmed. Exactly 40 characters stay whole, while 41
  // are cut to 40 and an ellipsis.
  expect([nameOfDraft(' Sort\nmails '), nameOfDraft('x'.repeat(40)), nameOfDraft('x'.repeat(41))]).toEqual([
    'Sort mails',
    'x'.repeat(40),
    `${'x'.repeat(40)}…`,
  ])
})
