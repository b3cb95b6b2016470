import type {
  GeneratorContext,
  PlanSummary,
  Workflow,
  WorkflowDraft,
} from '../../../../../../contract/index.ts'
import type { Words } from './useWords.ts'

/** The name of a draft, which is the beginning of its description. */
export const nameOfDraft = (description: string): string => {
  const line = description.trim().replace(/\s+/g, ' ')
  return line.length > 40 ? `${line.slice(0, 40)}…` : line
}

/** The text for the model: the expanded description, the user's own words, and all answers. */
export function briefOf({ description, answers }: Words, expanded: string, seed?: string): string {
  const wish =
    expanded === description ? description : `${expanded}\n\nIn the user's own words:\n${description}`
  const details = Object.entries(answers)
    .filter(([, answer]) => answer.trim())
    .map(([question, answer]) => `- ${question}: ${answer}`)
  return [
    seed === undefined ? wish : `${seed}\n\n---\nUser wants to: ${wish}`,
    ...(details.length > 0 ? ['', 'Additional details:', ...details] : []),
  ].join('\n')
}

export function formatPlanAsText(plan: PlanSummary): string {
  const { description, triggerDisplay, triggerNote, steps, toolsUsed } = plan
  return [
    `Summary: ${description}`,
    `Trigger: ${triggerDisplay}${triggerNote ? ` (${triggerNote})` : ''}`,
    '',
    'Steps:',
    ...steps.map(({ name, action, agentName, capabilityName }, index) =>
      [
        `${index + 1}. ${name}: ${action}`,
        ...(agentName ? [`[Agent: ${agentName}]`] : []),
        ...(capabilityName ? [`[Tool: ${capabilityName}]`] : []),
      ].join(' '),
    ),
    '',
    `Tools used: ${toolsUsed.join(', ') || 'none'}`,
  ].join('\n')
}

/** How a draft differs from the plan that the user has agreed to. */
export function checkConsistency(
  plan: PlanSummary,
  draft: WorkflowDraft,
  { agents }: GeneratorContext,
): string[] {
  const findings: string[] = []
  if (plan.steps.length !== draft.steps.length) {
    findings.push(`Plan had ${plan.steps.length} step(s), draft produced ${draft.steps.length}`)
  }
  if (plan.triggerType !== draft.trigger.type) {
    findings.push(`Trigger: plan approved "${plan.triggerType}", draft produced "${draft.trigger.type}"`)
  }
  plan.steps.forEach(({ name, agentName }, index) => {
    const agent = agents.find(({ id }) => id === draft.steps[index]?.agentId)
    if (agentName && agent && agent.name !== agentName) {
      findings.push(`Step ${index + 1} "${name}": plan said "${agentName}", draft assigned "${agent.name}"`)
    }
  })
  return findings
}

/** Said of a new version. With a copy of the trigger, both versions would answer each mail. */
export const NEEDS_TRIGGER =
  'This version doesn’t start with new mails or the like yet: choose that in its trigger, on the canvas'

/**
 * What the user still has to do so that the workflow starts as planned. `improved` is the one that was to be changed. If it
 * is a draft, only its steps are replaced.
 */
export function triggerFinding({ trigger }: WorkflowDraft, improved: Workflow | null): string[] {
  const { type, scheduleCron, targetWorkflowId } = trigger
  const kept = improved?.status === 'draft' ? improved : null
  if (kept && (kept.triggerType !== type || kept.scheduleCron !== scheduleCron)) {
    return ['The workflow keeps the trigger that it has: to change that, select it on the canvas']
  }
  if (kept) return []
  if (improved?.triggerType === 'external_event') return [NEEDS_TRIGGER]
  if (type !== 'workflow') return []
  const other = targetWorkflowId ? `"${targetWorkflowId}"` : 'the other workflow'
  return [`Nothing starts the workflow yet: open ${other} and connect its last step to this one`]
}
