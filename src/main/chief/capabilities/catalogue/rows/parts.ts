import type { DescriptorParam, DescriptorStep, ParamType, ReferenceType } from '../types.ts'

/** The words that the rows are written in. */

export const param = (name: string, type: ParamType, description: string): DescriptorParam => ({
  name,
  type,
  required: true,
  description,
})

export const choice = (name: string, values: readonly string[], description: string): DescriptorParam => ({
  ...param(name, 'string', description),
  enum: values,
})

/** What the dispatch bar makes. */
export const OUTPUT_TYPES = ['text', 'image', 'audio', 'video']

/** A parameter for something that waits for the user. If it is empty or missing, it means the only one that waits. */
export const waiting = (name: string, type: ReferenceType, description: string): DescriptorParam => ({
  ...param(name, type, description),
  mayBeEmpty: true,
})

export const waitingStep = (among: DescriptorParam['among'], description: string): DescriptorParam => ({
  ...waiting('step', 'waitingRef', description),
  among,
})

export const optional = (declared: DescriptorParam): DescriptorParam => ({ ...declared, required: false })

export const press = (controlId: string, checkpoint?: string, note?: string): DescriptorStep => ({
  controlId,
  ...(checkpoint && { checkpoint }),
  ...(note && { note }),
})

/** Types or chooses the parameter's value. */
export const fill = (controlId: string, inputParam: string, checkpoint?: string): DescriptorStep => ({
  ...press(controlId, checkpoint),
  inputParam,
})

/** As `fill`, but the step is left out if the parameter is missing. */
export const fillIfGiven = (controlId: string, inputParam: string, checkpoint?: string): DescriptorStep => ({
  ...fill(controlId, inputParam, checkpoint),
  optionalIfMissing: inputParam,
})

/** Gives the control a fixed input, such as a canvas node its command. */
export const command = (controlId: string, inputLiteral: unknown, checkpoint?: string): DescriptorStep => ({
  ...press(controlId, checkpoint),
  inputLiteral,
})

/** Leads the user to the control and stops there: pressing it is theirs. */
export const leaveToUser = (controlId: string, note: string): DescriptorStep => ({
  controlId,
  handoff: true,
  note,
})
