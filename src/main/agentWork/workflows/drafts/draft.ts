/*
 * Turns the loose JSON of a model into a draft with known agents, platforms and trigger types.
 * draftIn reads the trigger, then each step, and checks the ways between the finished steps last.
 * The readers share one list of faults and put null or a default where a value is unusable, so
 * that a flawed answer still gives a draft. The faults go back to the caller, which can have the
 * model correct them, and also into the draft's unresolved points.
 */
import type { DraftStep, GeneratorContext, WorkflowDraft } from '../../../../contract/index.ts'
import { STEP_OUTPUT_TYPES } from '../../../../contract/workflows.ts'
import { fold } from '../../../frame/text/index.ts'
import type { Given } from '../../../models/asking/index.ts'
import { computeNextRunAt } from '../schedule.ts'
import {
  entryNamed,
  numberIn,
  objectsIn,
  referenceIn,
  textInAnswer,
  textsIn,
  titleInAnswer,
  wordIn,
} from './answers.ts'
import type { Reading } from './asking.ts'
import { TRIGGER_TYPES } from './plan.ts'
import { faultsOfWays, NOWHERE } from './ways.ts'

/**
 * A draft that can be stored, and names only what there is. If the model doesn't put its faults right, the user reads them
 * among the points that are still open.
 */
export function draftIn(given: Given, context: GeneratorContext): Reading<WorkflowDraft> {
  const written = objectsIn(given.steps)
  // The one case without a value. Entries that aren't objects were dropped before, so a list of
  // mere texts ends here too.
  if (written.length === 0) return { value: null, faults: ['The workflow has no steps'] }
  const faults: string[] = []
  const trigger = triggerIn(given.trigger, faults)
  const steps = written.map((step, index) => stepIn(step, index, context, faults))
  faults.push(...faultsOfWays(steps))
  return { value: { trigger, steps, unresolved: [...textsIn(given.unresolved), ...faults] }, faults }
}

function triggerIn(given: unknown, faults: string[]): WorkflowDraft['trigger'] {
  // Models also write the trigger as a bare word. For "scheduled" objectsIn finds no object, so
  // the word itself becomes the type and there is no time.
  const { type, scheduleCron, targetWorkflowId } = objectsIn([given])[0] ?? { type: given }
  const known = wordIn(type, TRIGGER_TYPES)
  if (!known)
    faults.push(`Trigger type "${textInAnswer(type)}" is not supported — using manual trigger instead`)
  // Null means that no schedule is wanted, whereas an empty text means that its time is missing,
  // which is a fault. Hence the comparisons with null below.
  const schedule = known === 'scheduled' ? scheduleIn(scheduleCron) : null
  // The pattern checks the form alone and lets "daily 25:00" through, so computeNextRunAt has the
  // last word. An unsound schedule is stored as null, though the type stays scheduled.
  const isSound = schedule !== null && SOUND.test(schedule) && computeNextRunAt(schedule) !== null
  if (schedule !== null && !isSound) {
    faults.push(
      `The schedule "${schedule}" would never start the workflow. It has to be "daily HH:MM" or "weekly D HH:MM"`,
    )
  }
  return {
    type: known ?? 'manual',
    scheduleCron: isSound ? schedule : null,
    targetWorkflowId: known === 'workflow' ? referenceIn(targetWorkflowId) || null : null,
  }
}

/**
 * Takes one fixed minute and hour, and either every day or a single weekday. Other cron, such as
 * "0 9 * * 1-5", stays as it is and then fails SOUND.
 */
const CRON = /^(\d+) (\d+) \* \* (\*|[0-6])$/

const HALF_DAY = /\b(\d{1,2})(:\d\d)?\s*([ap])\.?m\.?$/
/** Behind the time, models write days that we can't keep to, such as “mon-fri”. */
const SOUND = /^(daily|weekly [0-6]) \d{1,2}:\d\d$/

/** A schedule in our own form. Models often write it as cron, which they know better, or with “9 PM”. */
const scheduleIn = (given: unknown): string =>
  textInAnswer(given)
    .toLowerCase()
    .trim()
    .replace(/\s+/g, ' ')
    .replace(HALF_DAY, (_time, hour: string, minutes = ':00', half: string) => {
      // Twelve is the exception in both halves: "12:30 am" gives 12 - 12, so "00:30", and "12
      // p.m." stays "12:00". "9 pm" gives 9 + 12, so "21:00".
      const later = half === 'p' && Number(hour) < 12 ? 12 : half === 'a' && hour === '12' ? -12 : 0
      return `${String(Number(hour) + later).padStart(2, '0')}${minutes}`
    })
    .replace(CRON, (_cron, minute: string, hour: string, day: string) => {
      // Cron puts the minute first: "5 9 * * 1" becomes "weekly 1 09:05".
      const time = `${hour.padStart(2, '0')}:${minute.padStart(2, '0')}`
      return day === '*' ? `daily ${time}` : `weekly ${day} ${time}`
    })

/** Notes a fault of a step. The text follows the step's name. */
type Fault = (what: string) => void

function stepIn(
  given: Given,
  index: number,
  { agents, platforms }: GeneratorContext,
  faults: string[],
): DraftStep {
  // Counted from 1, as in the step numbers that the model uses for its targets.
  const name = titleInAnswer(given.name) || `Step ${index + 1}`
  const fault: Fault = what => faults.push(`Step "${name}"${what}`)
  const instructionTemplate = textInAnswer(given.instructionTemplate)
  if (!instructionTemplate) fault(' has no instruction: nobody would know what to do')

  const agentId = referenceIn(given.agentId)
  // The model may give the name instead of the id; the draft gets the id either way. No reference
  // at all is no fault and leaves the agent null.
  const agent = entryNamed(agentId, agents, 'id', 'name')
  if (agentId && !agent) fault(`: agent "${agentId}" does not exist — needs assignment`)

  const step = {
    name,
    instructionTemplate,
    agentId: agent?.id ?? null,
    storeToMemory: textInAnswer(given.storeToMemory) === 'true',
  }
  // A missing or unknown type counts as an action, without a fault.
  if (wordIn(given.nodeType, ['action', 'decision']) === 'decision') {
    // A decision goes on through its branches, so a platform, output type or next step that the
    // model wrote for it is ignored.
    const branches = branchesIn(given.branches, fault)
    return { ...step, nodeType: 'decision', outputType: 'None', ...NO_PLATFORM, branches }
  }
  return {
    ...step,
    nodeType: 'action',
    outputType: wordIn(given.outputType, STEP_OUTPUT_TYPES) ?? 'Text',
    ...platformIn(given, platforms, fault),
    nextStepIndex: numberIn(given.nextStepIndex),
  }
}

const NO_PLATFORM = { platformCredentialId: null, platformProductName: null, platformCapabilityName: null }

function branchesIn(given: unknown, fault: Fault): NonNullable<DraftStep['branches']> {
  // A branch without a usable target keeps its label and place, and leads to NOWHERE.
  const branches = objectsIn(given).map(({ label, targetStepIndex }, index) => ({
    label: titleInAnswer(label) || `Branch ${index + 1}`,
    targetStepIndex: numberIn(targetStepIndex) ?? NOWHERE,
  }))
  if (branches.length < 2) fault(' has fewer than two branches to decide between')
  // Targets 2, 3 and 2 make a set of two for three branches, hence a fault. Two branches to
  // NOWHERE count as the same target as well.
  if (new Set(branches.map(branch => branch.targetStepIndex)).size < branches.length) {
    fault(
      ': two or more branches point to the same target step — branch paths are not distinct, review routing',
    )
  }
  return branches
}

function platformIn(given: Given, platforms: GeneratorContext['platforms'], fault: Fault) {
  const [credentialId, product, tool] = [
    referenceIn(given.platformCredentialId),
    referenceIn(given.platformProductName),
    referenceIn(given.platformCapabilityName),
  ]
  // Without a known platform, the product and tool are dropped too, as they mean nothing on their
  // own.
  const platform = entryNamed(credentialId, platforms, 'credentialId', 'platformName')
  if (!platform) {
    if (credentialId) fault(`: platform credential "${credentialId}" does not exist — needs assignment`)
    return NO_PLATFORM
  }
  const { suiteApps, tools } = platform
  // The spelling of the context is stored, not the model's. A platform without suiteApps gets null
  // here, and that is no fault.
  const platformProductName = suiteApps?.find(app => fold(app) === fold(product)) ?? null
  if (suiteApps && !platformProductName) {
    fault(
      `: "${product}" is not a valid product for this suite platform (expected one of: ${suiteApps.join(', ')}) — needs assignment`,
    )
  }
  const capability = entryNamed(tool, tools, 'name')
  if (tool && !capability) fault(`: tool "${tool}" not found on platform — needs assignment`)
  return {
    platformCredentialId: platform.credentialId,
    platformProductName,
    platformCapabilityName: capability?.name ?? null,
    ...(suiteApps && !platformProductName && { _suiteProductMissing: true }),
  }
}
