/*
 * Judges from wording alone whether a reply says that something is about to be done. An intent
 * phrase and an action word have to meet in one sentence, whereas a phrase about approval counts
 * anywhere in the text. The phrases are regular expression sources, so a new one needs its special
 * characters escaped.
 */
import { anyOf } from './phrases.ts'

const INTENT = anyOf(
  'let me',
  "let['’]?s",
  'let us',
  "i['’]?ll",
  'i will',
  'i can',
  'i need to',
  "i['’]?m going to",
  'i am going to',
  "we['’]?ll",
  'we will',
  'going to',
  'about to',
  'allow me',
  'permit me',
  'proceed (?:to|with)',
  'proceeding (?:to|with)',
  'one moment',
  'hold on',
  'right away',
)

/**
 * Each stem is completed by \w*, so "creat" covers create, creating and created.
 */
const STEMS =
  'creat|start|run|perform|propos|dispatch|execut|send|submit|initiat|open|typ|click|arrang|prepar|driv|handl|' +
  'check|find|look|search|navigat|fetch|retriev|read|pull|grab'
const ACTION = anyOf(
  `(?:${STEMS})\\w*`,
  'do',
  'doing',
  'does',
  'take care',
  'get (?:that|this|it)',
  'set\\w*(?:\\s+\\w+){0,2}\\s+up',
)

const AWAITING_APPROVAL = anyOf(
  'computer[ -]use task',
  'task card',
  'approval card',
  'for (?:your )?approval',
  '(?:approve|approval)(?!\\w)[^.!?]{0,60}(?<!\\w)(?:card|panel|proposal|chief)',
  'has been (?:proposed|created|set up)',
  'needs? to be approved',
)

/** Whether a reply announces an action, or an approval card, that only an action block brings about. */
export function promisesActionWithoutBlock(text: string): boolean {
  const sentences = text.trim().split(/(?<=[.!?])\s+/)
  return (
    sentences.some(sentence => INTENT.test(sentence) && ACTION.test(sentence)) || AWAITING_APPROVAL.test(text)
  )
}
