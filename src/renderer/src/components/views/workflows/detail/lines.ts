import type { StepEdge } from '../../../../../../contract/index.ts'
import {
  below,
  isFromTrigger,
  type Lines,
  lineInOrder,
  triggerId,
  withOtherAnswers,
} from '../../../../../../contract/lines.ts'
import { fold } from '../../../../../../contract/words.ts'

const inOrder = (fromStepId: string, toStepId: string) =>
  lineInOrder(fromStepId, toStepId, crypto.randomUUID())

/** The steps through which one comes to this one, with itself and the trigger. */
const above = (lines: Lines, id: string) =>
  below(
    lines.flatMap(({ fromStepId, toStepId }) =>
      toStepId ? { fromStepId: toStepId, toStepId: fromStepId } : [],
    ),
    [id],
  )

/** The steps to which runs can come, with the trigger. */
const reachedBy = (lines: Lines) =>
  below(
    lines,
    lines.filter(isFromTrigger).map(line => line.fromStepId),
  )

/** What a decision's panel has offered, its user has saved. */
const isDrawn = (line: StepEdge) => !line.inOrder || line.branchLabel !== null

const isSameAnswer = (one: StepEdge, other: StepEdge) =>
  one.fromStepId === other.fromStepId && fold(one.branchLabel ?? '') === fold(other.branchLabel ?? '')

/** The lines once another is drawn. */
export function withLine(lines: Lines, line: StepEdge): Lines {
  const { fromStepId, toStepId, branchLabel } = line
  if (isFromTrigger(line)) {
    return toStepId ? settled([...withoutLines(lines, leadingTo(lines, toStepId)), line]) : lines
  }
  if (!branchLabel) {
    // What the user has drawn before a step comes with it.
    const own = lines.filter(each => !each.inOrder)
    const moved = toStepId ? [...above(own, fromStepId)] : []
    const isCircle = moved.some(id => id === toStepId)
    const isInPlace = isCircle || placedBefore(lines, toStepId, fromStepId) === lines
    const placed = isInPlace ? lines : moved.reduceRight((all, id) => placedBefore(all, toStepId, id), lines)
    const reached = reachedBy([...placed, line])
    // In a circle there may be no place, and a step would be left out.
    const isPlaced = [...reachedBy(lines)].every(id => reached.has(id))
    return settled([...(isPlaced ? placed : lines), line])
  }
  // What a decision's panel has offered stays if the user's first answer is one of that.
  const given = lines.filter(each => each.fromStepId === fromStepId)
  const isOther = !given.some(each => !each.inOrder || isSameAnswer(each, line))
  const makesWay = (each: StepEdge) =>
    each.inOrder && (!each.branchLabel || isOther || isSameAnswer(each, line))
  return settled([...lines.filter(each => line.inOrder || !given.includes(each) || !makesWay(each)), line])
}

/**
 * The lines that stood between running steps and went with these, though whoever drew these said nothing of their ends. Where a step
 * no longer runs, that is always said.
 */
export function takenBy(drawn: Lines, before: Lines, now: Lines): Lines {
  const [ran, reached] = [reachedBy(before), reachedBy(now)]
  const own = now.filter(line => !line.inOrder)
  const isMeant = (from: string, to: string) =>
    drawn.some(line => line.toStepId === to && (isFromTrigger(line) || line.branchLabel)) ||
    // It would lead back.
    below(own, [to]).has(from)
  return before.filter(
    ({ fromStepId: from, toStepId: to, inOrder }) =>
      inOrder &&
      to &&
      reached.has(from) &&
      !below(now, [from]).has(to) &&
      (reached.has(to) ? !isMeant(from, to) : ran.has(to)),
  )
}

const leadingTo = (lines: Lines, id: string | null) => lines.filter(({ toStepId }) => toStepId === id)

/** The lines without these. An answer stays, and ends the run. No other line goes, since the next one may connect all of them again. */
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
export function withoutStep(all: Lines, id: string): Lines {
  // Nothing is drawn here, so what stands beside a drawn line doesn't make way now.
  const stays = (line: StepEdge) =>
    !line.branchLabel && leadingTo(all, line.toStepId).some(each => !each.inOrder)
  const lines = all.map(line => (stays(line) ? { ...line, inOrder: false } : line))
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
  return !end || more.length > 0 || hasOthers ? lines : [...lines, inOrder(end, id)]
}

/**
 * The lines once a step that leads to an earlier one takes the earlier place. What followed it then follows the step that stood before
 * it. One that wasn't connected takes that place, too.
 */
function placedBefore(lines: Lines, to: string | null, from: string): Lines {
  const leadsBack = (line: StepEdge) =>
    line.branchLabel && above(lines, line.fromStepId).has(line.toStepId ?? '')
  const behind = below(
    lines.filter(line => !leadsBack(line)),
    [to ?? ''],
  )
  const reached = reachedBy(lines)
  const isBefore = ({ fromStepId: id }: StepEdge) => reached.has(id) && !behind.has(id)
  if (reached.has(from) && !behind.has(from)) return lines
  const entering = leadingTo(lines, from).filter(line => line.inOrder && !isBefore(line))
  const leaving = lines.filter(({ fromStepId, toStepId }) => fromStepId === from && toStepId !== to)
  return [
    ...leadingTo(lines, to)
      .filter(isBefore)
      .map(line => ({ ...line, id: crypto.randomUUID(), toStepId: from, inOrder: true })),
    ...entering.flatMap(line =>
      leaving.flatMap(({ toStepId }) =>
        toStepId && toStepId !== line.fromStepId ? { ...line, id: crypto.randomUUID(), toStepId } : [],
      ),
    ),
    ...lines.filter(
      line => !entering.includes(line) && !(reached.has(from) && leaving.includes(line) && !isDrawn(line)),
    ),
  ]
}

/** Each line once, and no answer that ends the run where it also leads on. */
function withoutNeedless(lines: Lines): Lines {
  const targetOf = ({ toStepId, toWorkflowId }: StepEdge) => toStepId ?? toWorkflowId
  const isNeedless = (line: StepEdge, index: number) =>
    lines.some(
      (other, at) =>
        isSameAnswer(line, other) && (targetOf(line) === targetOf(other) ? at > index : !targetOf(line)),
    )
  return lines.filter((line, index) => !isNeedless(line, index))
}

/**
 * Only what holds of these lines, each once. Those in order stay until the user has drawn a line to every step, or a mail could go
 * out past an approval. Only what is done after one answer leads to no step after another: the last steps before that answer do.
 */
function settled(lines: Lines): Lines {
  const all = withoutNeedless(lines)
  const makesWay = (line: StepEdge) =>
    isFromTrigger(line) ||
    (line.inOrder && !(line.branchLabel && all.filter(each => isSameAnswer(each, line)).length === 1))
  const reached = reachedBy(all)
  // Nobody draws the trigger's line to the only step with which a workflow begins.
  const isAlone = all.filter(isFromTrigger).length === 1
  const isOwn = (line: StepEdge) => isDrawn(line) || (isAlone && isFromTrigger(line))
  const isLed = (id: string) => isFromTrigger({ fromStepId: id }) || leadingTo(all, id).some(isOwn)
  const isWhole = [...reached].every(isLed)
  const left = all.flatMap(line => {
    const { fromStepId, toStepId, branchLabel } = line
    if (!toStepId || !makesWay(line)) return line
    const others = leadingTo(all, toStepId).filter(
      each => each !== line && reached.has(each.fromStepId) && !above(all, each.fromStepId).has(toStepId),
    )
    const isNeeded = (id: string) => !others.some(each => above(all, each.fromStepId).has(id))
    const drawn = isFromTrigger(line) ? [] : others.filter(each => !makesWay(each))
    if (drawn.length === 0) return branchLabel || isNeeded(fromStepId) ? line : []
    const given = drawn.map(each => answersBefore(all, each.fromStepId, each))
    /** Whether a step is done whenever a run comes here. A decision leads on only by its answers. */
    const isDone = (id: string) =>
      reached.has(id) &&
      !above(all, id).has(toStepId) &&
      !all.some(each => each.fromStepId === id && each.branchLabel) &&
      answersBefore(all, id).every(answer =>
        given.every(each => each.some(other => isSameAnswer(answer, other))),
      )
    const last = isDone(fromStepId) ? [fromStepId] : [...above(all, fromStepId)].filter(isDone)
    return isWhole ? [] : last.filter(isNeeded).map(id => (id === fromStepId ? line : inOrder(id, toStepId)))
  })
  // What has made way may have been what another one led back by.
  return left.length === lines.length && left.every(line => lines.includes(line)) ? left : settled(left)
}

/** The answers without which a run doesn't come to a step, or along a line. Where several of a decision meet, it needs none of them. */
function answersBefore(lines: Lines, id: string, line?: StepEdge): Lines {
  const before = above(lines, id)
  const given = lines.filter(each => each.branchLabel && (each === line || before.has(each.toStepId ?? '')))
  return given.filter(each =>
    given.every(other => other.fromStepId !== each.fromStepId || isSameAnswer(each, other)),
  )
}
