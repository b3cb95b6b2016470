/*
 * Turns what happened in a conversation into a message, and reads such messages back where no
 * record was stored with them. Writing joins the words said and a sentence, and notes in `textEnd`
 * where the words stop; reading tries one pattern after another until one fits. Sentences and
 * patterns are two halves of one format, so a changed wording must leave the old one readable.
 * Meetings, calls to stop, tasks not begun and declined answers have no pattern and can't be read
 * back.
 */
import type {
  ActionEnding,
  ChiefEvent,
  ChiefFact,
  ChiefMessage,
  CuTaskEnded,
} from '../../../contract/index.ts'

/**
 * A message that stands for something. It ends with a sentence that says so: the chief's model reads conversations as
 * text.
 */
export function eventMessage(
  fact: ChiefFact,
  said = '',
): Pick<ChiefMessage, 'content'> & { event: ChiefEvent } {
  const gap = fact.type === 'acquisition' ? ' ' : '\n\n'
  // Without words the gap goes too, and the content is the sentence alone.
  const content = [said, sentenceOf(fact)].filter(Boolean).join(gap)
  // The end lies before the gap: after "First." it is 6, while the sentence begins at 8.
  return { content, event: { ...fact, textEnd: said.length } }
}

/**
 * The pattern for proposals repeats this text, and `eventIn` compares what it caught with this
 * constant, so both must stay equal to the letter.
 */
const DESTRUCTIVE = 'This is a destructive action — please confirm: '
const FAILED = 'Something went wrong on my end: '
const CUT_OFF = 'This answer reached its length limit and ends here.'
const DECLINED_TO_GO_ON = 'The model declined to go on with this answer.'
/** What was said there isn't for every model that reads the conversation. */
const MEETING = '[A meeting of the user has ended. Only they see here what has come of it.]'
const DECLINED = '[Proposal declined — nothing was executed.]'

/**
 * There is no default case, so under strict checks the compiler complains when a new kind of fact
 * lacks its sentence.
 */
function sentenceOf(fact: ChiefFact): string {
  switch (fact.type) {
    case 'proposal': {
      const { gate, title, paramsSummary } = fact.proposal
      return gate === 'destructive'
        ? `${DESTRUCTIVE}${title} (${paramsSummary}).`
        : `I'd like to run: ${title} (${paramsSummary}). Approve?`
    }
    case 'approved': {
      const { id, ending, detail } = fact
      // A handoff is told in the same words as a success. Other endings appear in capitals, as
      // "but FAILED".
      const isDone = ending === 'done' || ending === 'handoff'
      return `[Approved ${isDone ? '& executed' : `but ${ending.toUpperCase()}`}: ${id} — ${detail}]`
    }
    case 'declined':
      return DECLINED
    case 'unbegun':
      return `[Not begun after all: ${fact.what} — ${fact.reason}]`
    case 'task':
      return `[Computer-use task: ${fact.goal}]`
    case 'taskEnded':
      return reportOf(fact)
    case 'meeting':
      return MEETING
    case 'calledOff':
      return `[Stopped, as the user has called out: ${fact.what.join(', ')}]`
    case 'failure':
      return FAILED + fact.reason
    case 'cutOff':
      return fact.isDeclined ? DECLINED_TO_GO_ON : CUT_OFF
    case 'acquisition':
      return `[[approval:${fact.id}]]`
  }
}

function reportOf({ goal, targetApp, end }: Extract<ChiefFact, { type: 'taskEnded' }>): string {
  const { state, detail, expectationResult, cost } = end
  // The pattern for ended tasks expects these lines in this order. The line on the file system is
  // left out when there is no result for it.
  return [
    `[Computer-use task ${state === 'DONE' ? 'completed' : state}]`,
    `Goal: ${goal}`,
    `Target app: ${targetApp}`,
    `Iterations: ${cost?.iterations ?? 0}`,
    ...(expectationResult ? [`Filesystem expectation: ${expectationResult}`] : []),
    state === 'DONE' ? `Result: ${detail}` : `Reason it ended as ${state}: ${detail}`,
  ].join('\n')
}

/**
 * The first group stays empty after "& executed". The detail may hold line breaks and brackets, as
 * it runs to the last bracket of the message.
 */
const APPROVED = /^\[Approved (?:& executed|but (\w+)): (\S+) — ([\s\S]*)\]$/
const TASK = /^\[Computer-use task: ([\s\S]*)\]$/
/**
 * The goal ends at the first line that begins with "Target app: ", so it may have several lines.
 * The app's name can't.
 */
const TASK_ENDED =
  /^\[Computer-use task ([\w-]+)\]\nGoal: ([\s\S]*?)\nTarget app: (.*)\nIterations: (\d+)\n(?:Filesystem expectation: (.*)\n)?(?:Result|Reason it ended as [\w-]+): ([\s\S]*)$/
/**
 * The lookbehind lets a match begin only at the start of a run of blanks, so a long run isn't
 * tried anew from each of its characters. The match includes the blanks, and its index is the end
 * of the words.
 */
const ACQUISITION = /(?<!\s)\s*\[\[approval:([^\][]+)\]\]\s*$/
const FAILURE = /(?:^|\n\n)Something went wrong on my end: ([\s\S]*)$/
const PROPOSAL = /(?:^|\n\n)(I'd like to run: |This is a destructive action — please confirm: )([\s\S]*)$/
/** A title can have brackets of its own; parameters begin with the name of the first. */
const PROPOSED = /^(.*?(?= \(\w+=| \(no params\))|.*?) \(([\s\S]*)\)\.(?: Approve\?)?$/

/** Reads the sentences above in messages that were stored before there was a record beside them. */
export function eventIn(content: string): ChiefEvent | undefined {
  const [approved, status, id = '', detail = ''] = APPROVED.exec(content) ?? []
  if (approved) {
    // Only the detail tells a handoff from a success: "1/2 steps (handoff)" is one, "2/2 steps"
    // isn't.
    const ending = status ? (status.toLowerCase() as ActionEnding) : isHandoff(detail) ? 'handoff' : 'done'
    return { type: 'approved', id, ending, detail, textEnd: 0 }
  }
  if (content === DECLINED) return { type: 'declined', textEnd: 0 }
  const goal = TASK.exec(content)?.[1]
  // An empty goal is still a goal, so this asks for undefined and not for a falsy value.
  if (goal !== undefined) return { type: 'task', goal, textEnd: 0 }
  const ended = TASK_ENDED.exec(content)
  if (ended) return endedTask(ended)

  // The patterns above must fit the whole message. From here on words may come before the
  // sentence, and `textEnd` has to be found.
  if (content.endsWith(CUT_OFF)) {
    return { type: 'cutOff', textEnd: content.slice(0, -CUT_OFF.length).trimEnd().length }
  }
  const acquisition = ACQUISITION.exec(content)
  if (acquisition) return { type: 'acquisition', id: String(acquisition[1]), textEnd: acquisition.index }
  const failure = FAILURE.exec(content)
  if (failure) return { type: 'failure', reason: String(failure[1]), textEnd: failure.index }
  const proposal = PROPOSAL.exec(content)
  // In "Operate another app (computer use) (goal=Open (all) mail, app=Mail). Approve?" the title
  // runs up to " (goal=". Where no name with "=" follows a bracket, the title ends at the first
  // one: "Read the page (Lamps (2) …)" gives "Read the page".
  const [, title, paramsSummary = ''] = PROPOSED.exec(proposal?.[2] ?? '') ?? []
  // Words that merely begin like a question, without parameters in brackets, are no event.
  if (!proposal || !title) return undefined
  const gate = proposal[1] === DESTRUCTIVE ? 'destructive' : 'propose'
  return { type: 'proposal', proposal: { id: '', gate, title, paramsSummary }, textEnd: proposal.index }
}

function endedTask([
  ,
  outcome,
  goal = '',
  targetApp = '',
  iterations,
  expectation,
  detail = '',
]: RegExpExecArray) {
  // Only success has a word of its own in the report. Other states stand there as they are, for
  // example FAILED-EXPECTATION.
  const state = outcome === 'completed' ? 'DONE' : (outcome as CuTaskEnded['state'])
  const cost = { iterations: Number(iterations), tokensIn: 0, tokensOut: 0, cacheRead: 0, cacheCreation: 0 }
  const end = { taskId: '', state, detail, expectationResult: expectation ?? null, cost }
  return { type: 'taskEnded', goal, targetApp, end, textEnd: 0 } as const
}

const isHandoff = (evidence: string) => evidence.includes('(handoff)')
