import type { Flow, FlowStep } from '../../../../contract/index.ts'
import { ExplainedError } from '../../../frame/errors/index.ts'
import {
  type CapabilityDescriptor,
  type CapabilityParams,
  type DescriptorStep,
  effectOfCapability,
  fillDeep,
  fillStr,
} from '../catalogue/index.ts'
import { isClickOnly } from './clickOnly.ts'

/** The longest id of a control. A longer text can't be a record's id. */
const LONGEST_ID = 300

/** The steps of one checked call, as the main window plays them. */
export function compileFlow(descriptor: CapabilityDescriptor, params: CapabilityParams): Flow {
  const steps = descriptor.steps
    .filter(({ optionalIfMissing }) => !optionalIfMissing || isGiven(params[optionalIfMissing]))
    .map(step => compileStep(descriptor, step, params))
  return {
    id: descriptor.id,
    steps,
    ...((descriptor.read || descriptor.readsBack) && { read: true }),
    ...(effectOfCapability(descriptor) === 'starts' && { starts: true }),
  }
}

const isGiven = (value: unknown) => value !== undefined && value !== null && value !== ''

function compileStep(
  { id, read }: CapabilityDescriptor,
  step: DescriptorStep,
  params: CapabilityParams,
): FlowStep {
  const { checkpoint, handoff, note } = step
  const controlId = fillStr(step.controlId, params, `control id '${step.controlId}'`)
  if (controlId.length > LONGEST_ID)
    throw new ExplainedError(`control id '${step.controlId}' was given no record's id`)
  if (!handoff && isClickOnly(controlId)) throw new ExplainedError(`only the user may press '${controlId}'`)
  const input = inputOf(step, params, controlId)
  if (read && input !== undefined && !handoff) {
    throw new ExplainedError(
      `read capability '${id}' has an input step '${controlId}' — reads navigate-and-read only`,
    )
  }
  return {
    controlId,
    ...(input !== undefined && { input }),
    ...(checkpoint && { checkpoint }),
    ...(handoff && { handoff }),
    ...(note && { note }),
  }
}

function inputOf({ inputParam, inputLiteral }: DescriptorStep, params: CapabilityParams, controlId: string) {
  if (inputParam) return params[inputParam]
  return fillDeep(inputLiteral, params, `input of '${controlId}'`)
}
