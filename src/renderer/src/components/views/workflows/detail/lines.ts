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

/** What a decision's panel has offered, its user has saved. */
const isDrawn = (line: StepEdge) => !line.inOrder || line.branchLabel !== null

const isSameAnswer = (one: StepEdge, other: StepEdge) =>
  one.fromStepId === other.fromStepId && fold(one.branchLabel ?? '') === fold(other.branchLabel ?? '')

/**
 * The lines once another is drawn. One in order makes way for it; but unless an answer lies between them, a step goes on waiting for
 * one before it to which nobody has drawn a line, or a mail could go out past an approval.
 */
export function withLine(lines: Lines, line: StepEdge): Lines {
  const { fromStepId, toStepId, branchLabel } = line
  if (isFromTrigger(line)) return settled([...withoutLines(lines, leadingTo(lines, toStepId)), line])
  if (!branchLabel) return settled([...roomFor(lines, fromStepId, toStepId), line])
  // What a decision's panel has offered stays if the user's first answer is one of that.
  const given = lines.filter(each => each.fromStepId === fromStepId)
  const isOther = !given.some(each => !each.inOrder || isSameAnswer(each, line))
  const makesWay = (each: StepEdge) =>
    each.inOrder && (!each.branchLabel || isOther || isSameAnswer(each, line))
  return settled([...lines.filter(each => line.inOrder || !given.includes(each) || !makesWay(each)), line])
}

const leadingTo = (lines: Lines, id: string | null) => lines.filter(({ toStepId }) => toStepId === id)

/** The lines without these. An answer stays, and ends the run. */
export const withoutLines = (lines: Lines, gone: Lines): Lines =>
  settled(
    lines.flatMap(line => {
      if (!gone.includes(line)) return line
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
    next.map(({ toStepId, toWorkflowId, inOrder }) => ({
      ...line,
      id: crypto.randomUUID(),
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
 * The lines once a step can lead to an earlier one without a circle: it takes the earlier place, together with what the user has
 * drawn before it, and what followed it in order follows the step that stood before it. One that wasn't connected takes that place,
 * too.
 */
function roomFor(lines: Lines, from: string, to: string | null): Lines {
  const between = lines.filter(line => !isFromTrigger(line))
  const moved = above(between.filter(isDrawn), from)
  const isMoved = (id: string | null) => moved.has(id ?? '')
  const behind = below(lines, [to ?? ''])
  const reached = below(
    lines,
    lines.flatMap(line => (isFromTrigger(line) ? line.fromStepId : [])),
  )
  const isBefore = (id: string) => reached.has(id) && !behind.has(id)
  if (!to || isMoved(to) || isBefore(from)) return lines
  const crosses = (outer: string | null, inner: string | null) => isMoved(inner) && !isMoved(outer)
  const entering = between.filter(
    line => crosses(line.fromStepId, line.toStepId) && !isBefore(line.fromStepId),
  )
  const leaving = between.filter(
    ({ fromStepId, toStepId }) =>
      crosses(toStepId, fromStepId) && toStepId !== to && behind.has(toStepId ?? ''),
  )
  const rest = lines.filter(line => !entering.includes(line) && !(leaving.includes(line) && line.inOrder))
  const heads = [...moved].filter(
    id => leadingTo(rest, id).length === 0 || entering.some(({ toStepId }) => toStepId === id),
  )
  const before = leadingTo(rest, to).filter(line => isBefore(line.fromStepId))
  return [
    ...before.flatMap(line =>
      heads.map(toStepId => ({ ...line, id: crypto.randomUUID(), toStepId, inOrder: true })),
    ),
    ...leaving.flatMap(after =>
      entering.flatMap(({ fromStepId, toStepId }) =>
        after.toStepId && above(rest, after.fromStepId).has(toStepId ?? '')
          ? inOrder(fromStepId, after.toStepId)
          : [],
      ),
    ),
    ...rest,
  ]
}

/** Only what holds of these lines: each once, and of those in order, none that another has taken the place of. */
function settled(lines: Lines): Lines {
  const targetOf = ({ toStepId, toWorkflowId }: StepEdge) => toStepId ?? toWorkflowId
  const isNeedless = (line: StepEdge, index: number) =>
    lines.some((other, at) => {
      if (at === index || !isSameAnswer(line, other)) return false
      return targetOf(line) === targetOf(other) ? at > index : !targetOf(line)
    })
  const all = lines.filter((line, index) => !isNeedless(line, index))
  const isOnlyOne = (line: StepEdge) =>
    !all.some(other => other !== line && line.branchLabel && isSameAnswer(line, other))
  const isDrawnTo = (id: string) => leadingTo(all, id).some(({ inOrder }) => !inOrder)
  /** The nearest steps before this one to which nobody has drawn a line, or itself. */
  const undrawnBefore = (id: string): readonly string[] => {
    const seen = new Set([id])
    for (const each of seen) {
      if (isDrawnTo(each)) for (const { fromStepId } of leadingTo(all, each)) seen.add(fromStepId)
    }
    return [...seen].filter(each => !isDrawnTo(each))
  }
  const left = all.flatMap(line => {
    const { fromStepId, toStepId, branchLabel, inOrder: isInOrder } = line
    if (!toStepId || !(isInOrder || isFromTrigger(line)) || (branchLabel && isOnlyOne(line))) return line
    const others = leadingTo(all, toStepId).filter(
      each => each !== line && !above(all, each.fromStepId).has(toStepId),
    )
    if (isFromTrigger(line)) {
      return others.some(each => above(all, each.fromStepId).has(fromStepId)) ? [] : line
    }
    const isNeeded = (id: string) => !others.some(each => above(all, each.fromStepId).has(id))
    const drawn = others.filter(isDrawn)
    if (drawn.length === 0) return isNeeded(fromStepId) ? line : []
    const isCertain = (id: string) =>
      drawn.every(each => answersBefore(all, each) === answersBefore(all, { ...line, fromStepId: id }))
    return undrawnBefore(fromStepId)
      .filter(id => isNeeded(id) && isCertain(id))
      .map(id => (id === fromStepId ? line : inOrder(id, toStepId)))
  })
  // What has made way may have been what another one led back by.
  return left.length === lines.length && left.every(line => lines.includes(line)) ? left : settled(left)
}

/** The answers that have to be given before a run comes along a line. */
function answersBefore(lines: Lines, line: StepEdge): string {
  const before = above(lines, line.fromStepId)
  return lines
    .filter(each => each.branchLabel && (each === line || before.has(each.toStepId ?? '')))
    .map(({ fromStepId, branchLabel }) => `${fromStepId} ${branchLabel}`)
    .toSorted()
    .join()
}
