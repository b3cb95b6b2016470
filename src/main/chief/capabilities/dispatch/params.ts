import type { ProposalDetail } from '../../../../contract/index.ts'
import { markedAsWorkOf } from '../../../../contract/workOf.ts'
import { getWorkflowSteps } from '../../../agentWork/workflows/index.ts'
import { clipLine } from '../../../frame/text/index.ts'
import { getAgent } from '../../../records/agents/index.ts'
import { asAddress } from '../../../services/browser/index.ts'
import { agentGiven } from '../actionLog.ts'
import type { CapabilityDescriptor, CapabilityParams, DescriptorParam } from '../catalogue/index.ts'
import type { DispatchContext } from '../context.ts'
import { nameOfReference, stripRefs, workQuoted } from '../parameters/index.ts'

/** The step whose instruction a call replaces. */
const stepReplaced = ({ id }: CapabilityDescriptor, { workflow, stepId }: CapabilityParams) =>
  id === 'workflow.updateStep'
    ? getWorkflowSteps(String(workflow)).find(step => step.id === stepId && step.instructionTemplate)
    : undefined

function presentIn(descriptor: CapabilityDescriptor, params: CapabilityParams) {
  const step = stepReplaced(descriptor, params)
  return step && { present: step.instructionTemplate }
}

/** Why the user decides about a text that would be replaced: the model can't have kept anything of it. */
export const doubtOfUnread = (
  descriptor: CapabilityDescriptor,
  params: CapabilityParams,
  { unread = [] }: DispatchContext,
): string | undefined =>
  unread.includes(stepReplaced(descriptor, params)?.agentId ?? '')
    ? 'I may not read what this step has been told, and this replaces all of it.'
    : undefined

/** Everything that the user is asked to approve, in one line. */
export function summarize(params: CapabilityParams): string {
  const shown = Object.entries(stripRefs(params)).map(([name, value]) => `${name}=${asText(value)}`)
  return shown.join(', ') || '(no params)'
}

/** The same for somebody who only hears it: with the names of records, as far as these are short. */
export function summarizeAloud(
  descriptor: CapabilityDescriptor,
  params: CapabilityParams,
  context: DispatchContext,
): string {
  const named = descriptor.params.flatMap(param => {
    const name = nameOfReference(param, params, context)
    // Some records have no other id than their text, which is heard whole.
    return name && name !== params[param.name] ? [[param.name, clipLine(name, MOST_HEARD)]] : []
  })
  return summarize({ ...params, ...Object.fromEntries(named) })
}

const MOST_HEARD = 100

/** As `summarize`, but for the user, with one entry for each value. */
export const paramsForUser = (
  descriptor: CapabilityDescriptor,
  params: CapabilityParams,
  context: DispatchContext,
): ProposalDetail[] =>
  descriptor.params
    .filter(({ name }) => params[name] !== undefined)
    .map(param =>
      param.name === 'urls'
        ? { label: 'Address', value: asAddresses(params.urls) }
        : {
            label: inWords(param.name),
            value: nameOfReference(param, params, context) ?? asText(params[param.name]),
            ...(param.name === 'instruction' && presentIn(descriptor, params)),
          },
    )

/**
 * An action as whoever judges it may know it: by our own words, and by the names of records that are the user's. The rest
 * is text that the model has written, and may speak for strangers.
 */
export function callInOwnWords(
  descriptor: CapabilityDescriptor,
  params: CapabilityParams,
  context: DispatchContext,
): { readonly told: string; readonly text: string } {
  const quotedIn = (param: DescriptorParam) => workQuoted({ ...descriptor, params: [param] }, params, context)
  const isOurs = (param: DescriptorParam) =>
    // How a task on the screen is declared is the model's word, too.
    param.enum
      ? descriptor.emit !== 'cuTask'
      : !['string', 'stringArray', 'object'].includes(param.type) && !quotedIn(param)
  const { ours = [], theirs = [] } = Object.groupBy(descriptor.params, param =>
    isOurs(param) ? 'ours' : 'theirs',
  )
  const inLines = (of: readonly DescriptorParam[]) =>
    of.flatMap(param => {
      const workOf = quotedIn(param)
      return paramsForUser({ ...descriptor, params: [param] }, params, context).map(
        ({ label, value }) => `${label}: ${workOf ? markedAsWorkOf(workOf, value) : value}`,
      )
    })
  // One action names its agent in a text.
  const agent = ours.length === 0 && getAgent(agentGiven(params) ?? '')?.name
  const about = [...(agent ? [`Agent: ${agent}`] : []), ...inLines(ours)].join(', ')
  return { told: `“${descriptor.title}”${about && ` (${about})`}`, text: inLines(theirs).join('\n') }
}

/** Addresses in the form in which they are requested. Signs that turn the text around can't hide where one leads. */
const asAddresses = (urls: unknown) =>
  [urls]
    .flat()
    .map(url => URL.parse(asAddress(String(url)))?.href ?? String(url))
    .join('\n')

/** A parameter's name for people: "moduleOrder" becomes "Module order". */
function inWords(name: string): string {
  const words = name.replace(/\B(?=[A-Z])/g, ' ').toLowerCase()
  return words.charAt(0).toUpperCase() + words.slice(1)
}

function asText(value: unknown): string {
  if (typeof value === 'string') return value
  return JSON.stringify(value)
}
