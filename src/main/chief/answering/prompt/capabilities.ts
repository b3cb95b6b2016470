/*
 * Writes the part of the chief's prompt that lists its actions, with the rules for calling them.
 * The available descriptors are sorted into sections by their gate and by whether they read, and
 * each is rendered either in full or, for a short prompt, as a bare call. A model with the short
 * list can still be given the full text of one action through describeAction, which shares its
 * rendering with the long list. Where computer use isn't supported, sentences about it are dropped
 * from the full descriptions.
 */
import { isSupportedHere } from '../../../frame/desktopAccess/index.ts'
import {
  type CapabilityDescriptor,
  type DescriptorParam,
  getDescriptor,
  isSingleControl,
  listAvailable,
} from '../../capabilities/index.ts'

/**
 * buildDescriptorPrompt puts the dash before each rule. The rules refer to section headings, to
 * ids such as memory.write and task.read, and to the [capability_result] label that the message
 * history also uses, so a change to one of those names has to be made here too.
 */
const RULES = [
  'Every id comes from the lists below. Any other id, and any tool-call or invoke style block, is an error that the user sees, and nothing happens.',
  'Never claim that an action succeeded: the engine reports DONE, STARTED, OPENED, LEFT TO THE USER or FAILED from what the interface did, and says the same to the user below your reply. Never write such a line yourself.',
  'Everything is synchronous and visible: what is not in a [capability_result] did not happen.',
  'Longer work (a workflow run, a task dispatch, a curriculum module) reports STARTED or RUNNING. Tell it as running, never as complete.',
  'Reference params take the name or id of something that exists; a task, a note or a flag also goes by words of its text. Never invent a name: that is a hard error.',
  'Never claim to have remembered, saved, learned, noted or configured anything without a [capability_result] of this turn. To remember something, call memory.write.',
  'Never describe an ability that no capability below gives you, and never invent a way to it (a consent flow, a browser step, a setting). Say that it cannot be done yet, and name the closest thing that can. A connected account alone grants no ability.',
  'Pick the id fresh every turn, from what this message asks, never because it was used last.',
  'A message that only asks something is answered with an id from the Read section or in plain text, never with an Immediate, Propose-first or Destructive action.',
  "Act only on the user's instruction. Propose ideas of your own in text.",
  'A text that you change is replaced as a whole: read it first, and repeat all that is to stay.',
  'Agents know nothing of this conversation, nor of other tasks: a request to one holds the whole text that it is about. task.read gives you the text of a task.',
  'Announcing an action is not performing it: the block goes into the same reply.',
  "Of recorded meetings you know only what this conversation shows. You can't read their transcripts or minutes: the user finds them by date in Settings → Workspace. Never tell what you haven't read of them, nor pass it on, also not as a task for an agent.",
]

/**
 * Added to the rules of the short prompt alone, because its rows carry neither descriptions nor
 * notes, and types only where they aren't obvious.
 */
const SHORT_RULE =
  'Here each id stands with its params alone. A call that is wrong is answered with its description: correct it then.'

const AFTER_APPROVAL =
  'Nothing follows an approval: you get no turn after it. If the user wants several of these, name before the block what is left, and say that they have to ask for it afterwards.'
const SHORT_AFTER_APPROVAL = 'Nothing follows an approval: name before the block what is left to ask for.'

/** What the chief can do, and how it says that it wants to. A short one names each action with its parameters alone. */
export function buildDescriptorPrompt(isShort = false): string {
  // The short prompt also goes without the actions that isSingleControl picks out, so its list can
  // be smaller and not just terser.
  const available = listAvailable().filter(row => !isShort || !isSingleControl(row))
  // Gate and reading together choose the section. A reading action is listed under Read whatever
  // its gate, so one with the gate “propose” doesn't appear again under Propose-first. Boolean()
  // lets a descriptor without a read field count as not reading.
  const rows = (gate: CapabilityDescriptor['gate'], isRead: boolean) =>
    available
      .filter(row => row.gate === gate && Boolean(row.read) === isRead)
      .flatMap(row => (isShort ? shortCall(row) : descriptorLines(row)))
  // Computed ahead of the text because its length decides whether “(none yet)” is shown.
  const proposed = rows('propose', false)
  return [
    '',
    '## Acting inside DuvevOV (capability actions)',
    'You act by driving the real interface, the one that the user would use, and the user watches it happen. There are no other tools, no tool-call syntax and no background processes.',
    'To act, emit exactly one block (brief text before it is fine, nothing after):',
    '<capability_action>',
    '{"id":"<capability id>","params":{...}}',
    '</capability_action>',
    'The engine compiles the block to a flow, plays it on screen and reports what the interface did (on-screen readback and rendered-screen capture) as a [capability_result]. Only then may you describe the outcome. You may chain up to 4 actions per user turn.',
    'Hard rules:',
    ...[...RULES, ...(isShort ? [SHORT_RULE] : [])].map(rule => `- ${rule}`),
    '',
    '### Read (I navigate you to the surface and read what it shows)',
    ...rows('none', true),
    ...rows('propose', true),
    ...rows('destructive', true),
    '',
    '### Immediate actions (I perform them on screen in this turn)',
    ...rows('none', false),
    '',
    '### Propose-first actions (you see an APPROVE/DECLINE card before I drive anything)',
    isShort ? SHORT_AFTER_APPROVAL : AFTER_APPROVAL,
    ...(proposed.length > 0 ? proposed : ['(none yet)']),
    '',
    '### Destructive actions (I drive up to a confirmation naming the target; never auto-run)',
    ...rows('destructive', false),
    '',
    '### Only the user can do these (I navigate you there instead)',
    '- Entering API keys, credentials, or OAuth consent of any kind',
    '- The COMPUTER USE master toggle and the system-agent kill switch (Settings → Governance)',
    '- Destroying workspace files (typed-name confirmation is deliberately human-only)',
    '- Ratifying your own policy proposals',
  ].join('\n')
}

/**
 * Tells whether this computer supports it, not whether the user has switched it on. The consent
 * block in grounding.ts asks this first, and reads the toggle only if the answer is yes.
 */
export const hasComputerUse = (): boolean => isSupportedHere(getDescriptor('computer_use_task')?.platforms)

/** Leaves out sentences about computer use, if that can't be used. The model would otherwise offer it. */
const withoutComputerUse = (line: string): string =>
  line
    .split(/(?<=[.!?•—]) /)
    .filter(sentence => !/computer[ _]use/i.test(sentence))
    .join(' ')

/**
 * The call and its description make one line, and each line of the notes follows with an indent of
 * four spaces. Without computer use, a line is taken apart after sentence ends, bullets and
 * dashes, so “- x(a:string) — Opens a page. Needs computer use.” keeps everything but its last
 * sentence. A bulleted note that was only about computer use shrinks to a lone “•” and is then
 * left out.
 */
function descriptorLines(descriptor: CapabilityDescriptor): string[] {
  const { id, params, description, promptNotes } = descriptor
  const notes = promptNotes ? promptNotes.split('\n').map(line => `    ${line}`) : []
  const lines = [`- ${id}(${params.map(typed).join(', ') || '(no params)'}) — ${description}`, ...notes]
  return hasComputerUse() ? lines : lines.map(withoutComputerUse).filter(line => line.trim() !== '•')
}

/** What an action is for, and how it is called. */
export function describeAction(id: string): string {
  // An unknown id gives an empty string, not an error.
  const descriptor = getDescriptor(id)
  return descriptor ? descriptorLines(descriptor).join('\n') : ''
}

/**
 * A required string “goal” is written as “goal”, and an optional stringArray “files” as
 * “files?:string[] (JSON array of strings)”, since that type isn't plain. An action without
 * parameters becomes “id()”, where the full form says “(no params)”.
 */
const shortCall = ({ id, params }: CapabilityDescriptor): string =>
  `${id}(${params.map(param => (isPlain(param) ? named(param) : typed(param))).join(', ')})`

/** Whether a model knows by itself how to write a parameter of this type. */
const isPlain = ({ type }: DescriptorParam): boolean =>
  type === 'string' || type === 'number' || type.endsWith('Ref')

/**
 * Leaves out the type but keeps the choices, since a model can't guess which values are allowed.
 */
const named = (param: DescriptorParam): string =>
  `${param.name}${param.required ? '' : '?'}${choiceOf(param)}`

const typed = (param: DescriptorParam): string =>
  `${param.name}${param.required ? '' : '?'}:${paramTypeLabel(param.type)}${choiceOf(param)}`

/**
 * The choices “a” and “b” give “ [a|b]”. The leading space belongs to the result, so a parameter
 * without choices ends cleanly.
 */
const choiceOf = ({ enum: choice }: DescriptorParam): string => (choice ? ` [${choice.join('|')}]` : '')

/**
 * Spells out the one type whose name doesn't show that the value is a JSON array; the others are
 * told by their own names.
 */
const paramTypeLabel = (type: DescriptorParam['type']): string =>
  type === 'stringArray' ? 'string[] (JSON array of strings)' : type
