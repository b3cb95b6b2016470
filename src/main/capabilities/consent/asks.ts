import type { CapabilityDescriptor, CapabilityParams } from '../catalogue/index.ts'
import type { DispatchContext, Heard } from '../context.ts'
import { nameOfReference } from '../parameters/index.ts'
import { isSpellable, leadsInside, sitesChosen, strayAddresses } from './addresses.ts'
import { riskOf } from './risks.ts'
import { isNamedIn, isSaidIn, isTakenFrom } from './words.ts'

/** Without the reason, nobody would know why they are asked today and weren't yesterday. */
const THEIR_WISH = 'I have read what others wrote, and this may be their wish.'
const UNSURE = 'I am not sure that this is your own wish.'
const THEIR_ADDRESS = 'I have chosen this address myself, and it may tell the site something that I know.'
const INSIDE =
  'This leads to a device or program of yours, which may do at once what the address says. I have read what others wrote, and this may be their wish.'

const THEIR_CHOICE =
  'These are many pages of one site. Which ones I open, and in which order, may tell the site something that I know.'

/** The sites whose pages were opened unasked in a turn, once for each page. */
const chosen = new WeakMap<Heard, readonly string[]>()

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
  if (riskOf(descriptor) === 'address') return whyAskOfAddresses([params.urls].flat().map(String), context)
  return isDoubtful(descriptor, params, context) ? THEIR_WISH : undefined
}

function whyAskOfAddresses(urls: readonly string[], { heard }: DispatchContext): string | undefined {
  if (!heard || heard.now.length + heard.before.length === 0) return undefined
  if (strayAddresses(urls, heard).length > 0) return leadsInside(urls) ? INSIDE : THEIR_ADDRESS
  const sites = [...(chosen.get(heard) ?? []), ...sitesChosen(urls, heard.fromUser)]
  if (isSpellable(sites)) return THEIR_CHOICE
  chosen.set(heard, sites)
  return undefined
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
    case 'address':
      return false
    case 'words':
      return (
        // That a recorded fact is in the user's words says nothing about who wants it gone.
        (params.noLongerTrue !== undefined || !isSaidByUser(params, heard)) &&
        (isFresh || !isSpokenOf(descriptor, params, context))
      )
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
  /\b(?:not(?:e|es|ed|iz|izen|iere?|iert|a|as|ar|er|ez)|remember|write (?:\w+ )?down|sav(?:e|ed)|merk(?:e|en)?|aufschreiben|schreib|speicher[en]?|anot[ae]r?|apunt[ae]r?|recuerda|guarda|retiens|retenez|souviens|lembr[ae]|salva)\b|メモ|覚え|記録|टिप|सम्झ|लेखेर राख|याद |سجّ?ل|تذك[ّ]?ر|احفظ/iu

/** What people say of themselves, they hardly ever say in the words in which it is noted. */
const OF_ONESELF =
  /(?<![\p{L}\p{M}])(?:i|i['’]m|my|we|our|ich|mein\p{L}*|wir|unser\p{L}*|yo|mis?|soy|vivo|je|mon|mes|notre|eu|meus?|minhas?|sou|moro|म|मेर[ोाी]|मलाई|मैले|हामी|हाम्रो)(?![\p{L}\p{M}])|j['’]|私|僕|俺|わたし|住んで|働いて|好き|أنا|اسمي/iu

const WORKFLOW = /workflow|ワークフロー|arbeitsabl|flujo|flux de travail|fluxo|سير العمل|कार्यप्रवाह|वर्कफ्लो/iu

/** Whether the user's message is about what is to be changed: "Make it Tuesdays" is about what those before it named. */
function isSpokenOf(descriptor: CapabilityDescriptor, params: CapabilityParams, context: DispatchContext) {
  const { triggeringMessage, isOrder, heard } = context
  const said = isOrder && heard ? heard.fromUser.slice(-3).join('\n') : triggeringMessage
  if (typeof params.agentName === 'string') return isNamedIn(params.agentName, said)
  if (descriptor.id === 'profile.update' && heard) {
    const { fact = '', noLongerTrue } = params
    const isAbout =
      noLongerTrue === undefined ? OF_ONESELF.test(triggeringMessage) : isNamedIn(String(noLongerTrue), said)
    if (isAbout) return !isTakenFrom(heard.before, String(fact), heard.fromUser)
    if (noLongerTrue !== undefined) return false
  }
  const references = descriptor.params.flatMap(param => nameOfReference(param, params, context) ?? [])
  if (references.length === 0) return NOTING.test(triggeringMessage)
  return WORKFLOW.test(said) || references.some(name => isNamedIn(name.replace(/ \([^)]*\)$/, ''), said))
}

/** Addresses as people write them, without their beginnings. */
const writtenOut = (value: unknown) =>
  [value]
    .flat()
    .map(each => String(each).replace(/^https?:\/\/(?:www\.)?/, ''))
    .join('\n')

/**
 * What the chief's own memory may keep of an action: each later conversation reads it as the chief's words. So no text that
 * strangers may have dictated, and that the user hasn't seen in a question.
 */
export function ownWordsOf(
  descriptor: CapabilityDescriptor,
  params: CapabilityParams,
  { approved, heard }: DispatchContext,
): CapabilityParams {
  if (approved || !heard || heard.now.length + heard.before.length === 0) return params
  const isTold = (name: string) =>
    descriptor.params.some(
      param => param.name === name && !param.enum && ['string', 'stringArray', 'object'].includes(param.type),
    )
  return Object.fromEntries(
    Object.entries(params).filter(
      ([name, value]) => !isTold(name) || isSaidIn(writtenOut(value), heard.fromUser),
    ),
  )
}
