import type { CapabilityDescriptor, CapabilityParams } from '../catalogue/index.ts'
import type { DispatchContext, Heard } from '../context.ts'
import { nameOfReference } from '../parameters/index.ts'
import { strayAddresses } from './addresses.ts'
import { riskOf } from './risks.ts'
import { isNamedIn, isSaidIn } from './words.ts'

/** Without the reason, nobody would know why they are asked today and weren't yesterday. */
const THEIR_WISH = 'I have read what others wrote, and this may be their wish.'
const UNSURE = 'I am not sure that this is your own wish.'
const THEIR_ADDRESS =
  'Neither you nor a page has named this address. It may tell the site something that I know.'

/**
 * Why the user is asked before an action behind which strangers may stand; nothing when there is no need. Once the
 * chief has read their words in a turn, whatever lasts or leaves asks. In later turns only what works on by itself
 * does, such as a workflow, unless the user speaks of it.
 */
export function whyAsk(
  descriptor: CapabilityDescriptor,
  params: CapabilityParams,
  context: DispatchContext,
): string | undefined {
  if (context.approved || descriptor.gate !== 'none') return undefined
  if (context.mustAsk && !descriptor.read) return UNSURE
  if (!isDoubtful(descriptor, params, context)) return undefined
  return riskOf(descriptor) === 'address' ? THEIR_ADDRESS : THEIR_WISH
}

function isDoubtful(
  descriptor: CapabilityDescriptor,
  params: CapabilityParams,
  context: DispatchContext,
): boolean {
  const { heard } = context
  if (!heard || heard.now.length + heard.before.length === 0) return false
  const isFresh = heard.now.length > 0
  switch (riskOf(descriptor)) {
    case 'none':
      return false
    case 'address':
      return strayAddresses([params.urls].flat().map(String), heard).length > 0
    case 'words':
      return !isSaidByUser(params, heard) && (isFresh || !isSpokenOf(descriptor, params, context))
    case 'workflow':
      return isFresh || !isSpokenOf(descriptor, params, context)
    case 'other':
      return isFresh
  }
}

/** What an agent is to know is about the agent, and the source of a page's words isn't the user. */
const isSaidByUser = ({ agentName = '', ...words }: CapabilityParams, { fromUser }: Heard) =>
  isSaidIn(Object.values(words).join('\n'), fromUser) && isSaidIn(String(agentName), fromUser)

/** People say that something is to be noted, and hardly how the note is called. */
const NOTING =
  /\b(?:not(?:e|es|ed|iz|izen|iere?|iert|a|as|ar|er|ez)|remember|write (?:\w+ )?down|sav(?:e|ed)|merk(?:e|en)?|aufschreiben|schreib|speicher[en]?|anot[ae]r?|apunt[ae]r?|recuerda|guarda|retiens|retenez|souviens|lembr[ae]|salva)\b|メモ|覚え|記録|سجّ?ل|تذك[ّ]?ر|احفظ/iu

/** Whether the user's message is about what is to be changed. */
function isSpokenOf(descriptor: CapabilityDescriptor, params: CapabilityParams, context: DispatchContext) {
  const said = context.triggeringMessage
  if (typeof params.agentName === 'string') return isNamedIn(params.agentName, said)
  const references = descriptor.params.flatMap(param => nameOfReference(param, params, context) ?? [])
  if (references.length === 0) return NOTING.test(said)
  return /workflow/i.test(said) || references.some(name => isNamedIn(name.replace(/ \([^)]*\)$/, ''), said))
}
