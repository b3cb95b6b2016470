import type { StepEdge } from '../../../../../../contract/index.ts'
import { alternativeJoins } from '../../../../../../contract/joins.ts'
import {
  below,
  isFromTrigger,
  type Lines,
  lineInOrder,
  triggerId,
  withOtherAnswers,
} from '../../../../../../contract/lines.ts'
import { fold } from '../../../../../../contract/words.ts'

const isSameAnswer = (one: StepEdge, other: StepEdge) =>
  one.fromStepId === other.fromStepId && fold(one.branchLabel ?? '') === fold(other.branchLabel ?? '')

/** What the user has drawn, or saved in a decision's panel, and the trigger's only line. A second one for an answer was added here. */
const drawnIn = (lines: Lines) =>
  lines.filter(line => {
    const isOnly = lines.filter(each => isSameAnswer(each, line)).length === 1
    return !line.inOrder || (isOnly && (line.branchLabel || isFromTrigger(line)))
  })

const leadingTo = (lines: Lines, id: string | null) => lines.filter(({ toStepId }) => toStepId === id)

const isBefore = (lines: Lines, one: string, other: string) => below(lines, [one]).has(other)

/** The steps to which runs can come, with the trigger. */
const reachedBy = (lines: Lines) => below(lines, [lines.find(isFromTrigger)?.fromStepId ?? ''])

/**
 * The lines once another is drawn. What nobody has drawn stays until the user has drawn a line to every step, or a mail could go out
 * past an approval.
 */
export function withLine(lines: Lines, line: StepEdge): Lines {
  const { fromStepId, toStepId, branchLabel } = line
  const given = lines.filter(each => branchLabel && each.branchLabel && each.fromStepId === fromStepId)
  const same = given.filter(each => isSameAnswer(each, line))
  // What a panel has only offered makes way for its user's own answers. What was added here never ends a run, as its “No” does.
  const offered = same.length > 0 || given.every(each => each.toStepId) ? same : given
  const makesWay = !line.inOrder && offered.every(each => each.inOrder)
  const others =
    !toStepId || branchLabel
      ? lines.filter(each => !makesWay || !offered.includes(each))
      : isFromTrigger(line)
        ? withoutLines(lines, leadingTo(lines, toStepId))
        : movedUp(lines, fromStepId, toStepId)
  const all = settled([...others, line])
  const drawn = drawnIn(all)
  const led = reachedBy(drawn)
  return all.every(({ toStepId }) => !toStepId || led.has(toStepId)) ? drawn : all
}

/** The lines once a step that follows another, or isn't connected yet, stands in front of that, with what was drawn before it. */
function movedUp(lines: Lines, id: string, earlier: string): Lines {
  const [drawn, reached, behind] = [drawnIn(lines), reachedBy(lines), below(lines, [earlier])]
  const entering = leadingTo(lines, earlier).filter(
    ({ fromStepId }) => reached.has(fromStepId) && !behind.has(fromStepId),
  )
  const upwards = drawn.map(line => ({ fromStepId: line.toStepId ?? '', toStepId: line.fromStepId }))
  const moved = [...below(upwards, [id])].filter(each => behind.has(each) || !reached.has(each))
  if (!moved.includes(id) || moved.includes(earlier) || entering.length === 0) return lines
  const first = moved.filter(each => leadingTo(drawn, each).length === 0)
  const order = lines
    .filter(line =>
      drawn.includes(line) ? moved.includes(line.fromStepId) : first.length === 0 || !entering.includes(line),
    )
    .map(line => ({ ...line, inOrder: true }))
  return [
    ...entering.flatMap(line =>
      first.map(toStepId => ({ ...line, id: crypto.randomUUID(), toStepId, inOrder: true })),
    ),
    ...moved.reduce(withoutStep, order),
    ...drawn,
  ]
}

/** Each line once, without those that are certain to be wrong. */
function settled(lines: Lines): Lines {
  const all = withoutNeedless(lines)
  const wrong = all.find(line => isWrong(line, all))
  return wrong ? settled(all.filter(line => line !== wrong)) : all
}

function isWrong(line: StepEdge, lines: Lines): boolean {
  const { fromStepId: from, toStepId: to } = line
  const reached = reachedBy(lines.filter(each => each !== line))
  const isLed = to !== null && reached.has(to)
  if (isFromTrigger(line) || !line.inOrder || line.branchLabel) return isFromTrigger(line) && isLed
  const isAnswered = lines.some(each => each.branchLabel && each.fromStepId === from)
  const before = lines.filter(each => each.toStepId !== to && reached.has(each.fromStepId))
  // By it, what was drawn to follow one answer would also follow another.
  const isMixed = (own: StepEdge) => !own.inOrder && alternativeJoins([...before, own, line]).has(to ?? '')
  const isPlaced = isLed && (isBefore(drawnIn(lines), from, to) || isBefore(lines, to, from))
  return isAnswered || leadingTo(lines, to).some(isMixed) || isPlaced
}

/**
 * What drawn lines have taken away, where neither step follows the other any more. Whoever draws one from the trigger or for an answer
 * has said when its step is done.
 */
export function takenBy(drawn: Lines, before: Lines, now: Lines): Lines {
  const ran = reachedBy(before)
  const isSaid = (id: string) => leadingTo(drawn, id).some(line => line.branchLabel || isFromTrigger(line))
  return before.filter(
    ({ fromStepId: from, toStepId: to }) =>
      to && ran.has(from) && !isSaid(to) && !isBefore(now, from, to) && !isBefore(now, to, from),
  )
}

/** The lines without these. An answer stays, and ends the run. */
export const withoutLines = (lines: Lines, gone: Lines): Lines =>
  withoutNeedless(
    lines.flatMap(line => {
      if (!gone.some(({ id }) => id === line.id)) return line
      return line.branchLabel ? { ...line, toStepId: null, toWorkflowId: null } : []
    }),
  )

/**
 * The lines without a step. What followed it then follows what came before it, or a mail could go out before the approval that was
 * drawn in front of it. Behind a decision, nobody knows which answer is meant.
 */
export function withoutStep(lines: Lines, id: string): Lines {
  const next = lines.filter(line => line.fromStepId === id && !line.branchLabel)
  const bridges = leadingTo(lines, id).flatMap(line =>
    next.map(({ toStepId, toWorkflowId, inOrder }, index) => ({
      ...line,
      // An open panel may have chosen something for it.
      id: index > 0 ? crypto.randomUUID() : line.id,
      toStepId,
      toWorkflowId,
      inOrder: inOrder && line.inOrder,
    })),
  )
  const left = lines.filter(({ fromStepId }) => fromStepId !== id)
  return settled([...bridges, ...withoutLines(left, leadingTo(left, id))])
}

/** The lines with a new step. It follows the one with which runs end; if they can end with several, it isn't connected yet. */
export function withStep(lines: Lines, workflowId: string, id: string): Lines {
  const all = withOtherAnswers(lines)
  const reached = below(all, [triggerId(workflowId)])
  const isEnd = (from: string) => !all.some(({ fromStepId, toStepId }) => fromStepId === from && toStepId)
  const [end, ...more] = [...reached].filter(isEnd)
  const hasOthers = all.some(line => line.branchLabel && !line.toStepId && reached.has(line.fromStepId))
  return !end || more.length > 0 || hasOthers ? lines : [...lines, lineInOrder(end, id, crypto.randomUUID())]
}

/** Each line once, none from a step to itself, and no answer that ends the run where it also leads on. */
function withoutNeedless(lines: Lines): Lines {
  const targetOf = ({ toStepId, toWorkflowId }: StepEdge) => toStepId ?? toWorkflowId
  const isNeedless = (line: StepEdge, index: number) =>
    lines.some(
      (other, at) =>
        isSameAnswer(line, other) && (targetOf(line) === targetOf(other) ? at > index : !targetOf(line)),
    )
  return lines.filter((line, index) => line.fromStepId !== line.toStepId && !isNeedless(line, index))
}
