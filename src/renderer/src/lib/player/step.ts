import type { FlowStep, FlowStepResult } from '../../../../contract/index.ts'
import { WORK_OF } from '../../../../contract/workOf.ts'
import {
  getControl,
  inputAsText,
  messageOf,
  type RegisteredControl,
  wantControl,
} from '../../../shared/index.ts'
import { type Layer, uncover } from '../../components/layers/useLayer.ts'
import { begunIn } from '../begun.ts'
import { handOver, keepKeyboard, whileWritingInView } from '../keyboard.ts'
import { sleep } from '../sleep.ts'
import { invokeUnlessWriting, refuseWhileWriting, sendsBegun } from './fill.ts'
import { holds, keepFilled } from './filled.ts'
import { indicate } from './indicate.ts'
import { markControl } from './mark.ts'
import type { followUser } from './meanwhile.ts'
import { hasReducedMotion, PACING, pause } from './pacing.ts'

/** What a flow has done so far. Its next steps, and its end, have to take care of these things. */
export interface Doing {
  /** By control id: texts that were filled in, and what was chosen, until a button has used them. */
  readonly filled: Map<string, string>
  /** The menus that were open before the last step, except for the user's own. */
  menus: readonly Layer[]
  /** By control id: the texts that the user had begun in fields which were then filled in. */
  readonly begun: Map<string, string>
  readonly user: ReturnType<typeof followUser>
  /** Whether the filled-in texts are left in their fields for the user. */
  readonly isLeft: boolean
  /** Whether the last press starts something that goes on by itself. */
  readonly isStarting: boolean
  /** What the last press has started, as long as it is being prepared. */
  handedOver?: Promise<unknown>
  releaseKeyboard?(): void
}

const BEGUN =
  'The user has begun to write something else there, and it is theirs. That has to be finished or cleared first.'

const LEFT =
  'The user has closed or changed that, or opened something else meanwhile, so nothing more was done there. Ask whether it is still wanted.'

const DONE_BY_USER = 'The user has done that themselves meanwhile, so it was not done a second time.'

const CHANGED_BY_USER =
  'The user has changed that and finished it themselves, so nothing more was done. Ask whether the first is still wanted.'

const whyCovered = (above: string) =>
  `“${above}” is open above it, and only the user can finish or close that. Tell them, and try again afterwards.`

/** Whether a control has opened something that waits for the user. It would throw away what stands there. */
const hasOpenedDecision = (id: string) =>
  document.querySelector(`[data-decision][data-opener=${JSON.stringify(id)}]`) !== null

const HANDED_OVER =
  'It is being handed over, which takes longer while the model is busy. Nobody has to ask for it again: should it not begin, this conversation says so.'

export async function playStep(
  { controlId, input, handoff, note }: FlowStep,
  doing: Doing,
  signal?: AbortSignal,
  isStart = false,
): Promise<FlowStepResult> {
  const started = performance.now()
  const result = (status: FlowStepResult['status'], readStateAfter: unknown, note?: string) => ({
    controlId,
    status,
    readStateAfter,
    ...(note !== undefined && { note }),
    tookMs: Math.round(performance.now() - started),
  })

  const { filled, user } = doing
  const isOver = () => user.hasDone() || user.hasLeft() || user.hasTakenOver()
  const handedOver = (work: Promise<unknown>, state: unknown, note: string) => {
    doing.handedOver = work
    return { ...result('done', state, note), isHandedOver: true } as const
  }
  const ending = async () => {
    if (!user.hasDone()) return result('error', null, LEFT)
    if (user.hasChanged()) return result('error', null, CHANGED_BY_USER)
    const work = user.accepted()
    const over = doing.isStarting ? sleep(PACING.takenMs).then(() => isStart) : aborted(signal)
    try {
      if (await Promise.race([work.then(() => false), over]))
        return handedOver(work, null, `${DONE_BY_USER} ${HANDED_OVER}`)
    } catch (error) {
      return result('error', null, messageOf(error))
    }
    return result('done', null, DONE_BY_USER)
  }
  const control = isOver() ? undefined : await reach(controlId, signal)
  if (signal?.aborted) return result('stopped', null)
  if (isOver()) return ending()
  if (!control) return result('not-found-timeout', null)
  const element = control.getEl()
  const above = element && uncover(element)
  if (above && (handoff || hasOpenedDecision(controlId))) return result('error', null, whyCovered(above))
  const workOf = workShownBy(element)
  if (handoff) {
    markControl(control)
    if (!hasReducedMotion()) handOver(control.getEl())
    return result('handoff', control.readState(), note)
  }
  // The keyboard is taken care of only once there is something to use. Before that the page may still be at the
  // sign-in, where it has to move the focus for the user.
  doing.releaseKeyboard ??= keepKeyboard()
  try {
    await keepFilled(filled, isOver)
    refuseWhileWriting(control)
    const begun = control.kind === 'field' && !filled.has(controlId) && begunIn(control.getEl())
    if (begun && doing.isLeft) throw new Error(BEGUN)
    if (begun) doing.begun.set(controlId, begun)
    if (sendsBegun(control)) throw new Error(BEGUN)
    if (control.kind !== 'field') await whileWritingInView(signal)
    if (isOver()) return ending()
    user.begin()
    const work = invokeUnlessWriting(control, input)
    const outcome = await Promise.race([
      work.then(() => 'done' as const),
      aborted(signal).then(() => 'stopped' as const),
      ...(isStart ? [sleep(PACING.takenMs).then(() => 'taken' as const)] : []),
    ])
    if (outcome === 'stopped') return result('stopped', null, 'It was under way, and may still take effect.')
    if (outcome === 'taken') return handedOver(work, control.readState(), HANDED_OVER)
    if (control.kind === 'field') filled.set(controlId, inputAsText(input))
    if (control.kind === 'button') filled.clear()
    await pause(PACING.afterInvokeMs)
    const chosen = inputAsText(input)
    if (control.kind === 'select' && holds(controlId, chosen)) filled.set(controlId, chosen)
    await keepFilled(filled, isOver)
  } catch (error) {
    return result('error', null, messageOf(error))
  }
  return { ...result('done', control.readState()), ...(workOf && { workOf }) }
}

/** The agents whose work an element shows, since it stands in that or has it in itself. */
function workShownBy(element: Element | null): string {
  const inside = [...(element?.querySelectorAll(`[${WORK_OF}]`) ?? [])]
  const around = element?.closest(`[${WORK_OF}]`)
  return [around, ...inside].flatMap(each => each?.getAttribute(WORK_OF) ?? []).join(' ')
}

/**
 * Finds a control and shows it. It can be drawn again or vanish while it is shown, so it is then looked for once more.
 */
async function reach(id: string, signal?: AbortSignal): Promise<RegisteredControl | undefined> {
  const shown = await waitForControl(id, signal)
  if (!shown) return
  const element = shown.getEl()
  if (element) uncover(element)
  indicate(element)
  await pause(PACING.indicateMs)
  return waitForControl(id, signal)
}

/** Settles when the user stops the flow. */
const aborted = (signal?: AbortSignal) =>
  new Promise<void>(resolve => signal?.addEventListener('abort', () => resolve(), { once: true }))

/** Waits until a control is on the page. Undefined if it doesn't come, or if the flow was stopped. */
export async function waitForControl(
  id: string,
  signal?: AbortSignal,
): Promise<RegisteredControl | undefined> {
  const started = performance.now()
  while (true) {
    const control = getControl(id)
    if (control?.getEl()) return control
    if (signal?.aborted || performance.now() - started > PACING.controlWaitTimeoutMs) return
    wantControl(id)
    await sleep(PACING.controlPollMs)
  }
}
