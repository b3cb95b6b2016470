/*
 * Turns a model's parsed answer into a plan summary, or into a fault when it has no steps. Agent
 * and tool names are looked up in the generator context, and one that matches nothing becomes null
 * without failing the plan. The trigger is settled separately and falls back to manual.
 */
import type { GeneratorContext, PlanSummary } from '../../../../contract/index.ts'
import type { Given } from '../../../models/asking/index.ts'
import { entryNamed, objectsIn, referenceIn, textInAnswer, titleInAnswer, wordIn } from './answers.ts'
import type { Reading } from './asking.ts'

export const TRIGGER_TYPES = ['manual', 'scheduled', 'workflow'] as const

/**
 * Fills in when the answer has no display text of its own.
 */
const DISPLAYS: Readonly<Record<PlanSummary['triggerType'], string>> = {
  manual: 'Manual',
  scheduled: 'Scheduled',
  workflow: 'When another workflow completes',
}

/** A plan that names only agents and tools that there are. */
export function planIn(given: Given, { agents, platforms }: GeneratorContext): Reading<PlanSummary> {
  const tools = platforms.flatMap(platform => platform.tools)
  // A nameless step is called by its position, so the second becomes "Step 2".
  const steps = objectsIn(given.steps).map((step, index) => ({
    name: titleInAnswer(step.name) || `Step ${index + 1}`,
    action: textInAnswer(step.action),
    agentName: entryNamed(referenceIn(step.agentName), agents, 'name')?.name ?? null,
    capabilityName: entryNamed(referenceIn(step.capabilityName), tools, 'name')?.name ?? null,
  }))
  if (steps.length === 0) return { value: null, faults: ['The plan has no steps'] }
  return {
    value: {
      description: textInAnswer(given.description),
      ...triggerIn(given),
      steps,
      toolsUsed: [...new Set(steps.flatMap(step => step.capabilityName ?? []))],
    },
    faults: [],
  }
}

function triggerIn({ triggerType: type, triggerDisplay, triggerNote }: Given) {
  const triggerType = wordIn(type, TRIGGER_TYPES)
  if (triggerType) {
    return {
      triggerType,
      triggerDisplay: textInAnswer(triggerDisplay) || DISPLAYS[triggerType],
      triggerNote: referenceIn(triggerNote) || null,
    }
  }
  // An unsupported type, say "webhook", doesn't reject the plan: it becomes manual, and the note
  // quotes the word given.
  return {
    triggerType: 'manual',
    triggerDisplay: DISPLAYS.manual,
    triggerNote: `Trigger type "${textInAnswer(type)}" is not supported — using manual trigger.`,
  } as const
}
