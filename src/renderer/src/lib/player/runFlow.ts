import type { Flow, FlowRun, FlowStep, FlowStepResult } from '../../../../contract/index.ts'
import { getControl, messageOf, type RegisteredControl, wantControl } from '../../../shared/index.ts'
import { uncover } from '../../components/layers/useLayer.ts'
import { sleep } from '../sleep.ts'
import { indicate } from './indicate.ts'
import { PACING, pause } from './pacing.ts'

export interface FlowOptions {
  /** Answers the text of the open screen; `anchor` is the control that was used last. */
  readSurface?(anchor: Element | null): string
  /** Once aborted, no further control is shown or used. */
  signal?: AbortSignal
}

/** Plays a flow control by control, at a pace that the user can follow. */
export async function runFlow(
  flow: Flow,
  onCheckpoint?: (label: string) => unknown,
  { readSurface, signal }: FlowOptions = {},
): Promise<FlowRun> {
  const steps: FlowStepResult[] = []
  const checkpoint = async (label: string) => onCheckpoint?.(`${flow.id}:${label}`)

  await checkpoint('start')
  for (const step of flow.steps) {
    const { controlId } = step
    const result = await play(step, signal)
    steps.push(result)
    if (result.status === 'not-found-timeout') await checkpoint(`missing:${controlId}`)
    if (result.status === 'handoff') await checkpoint(`handoff:${controlId}`)
    if (result.status !== 'done') {
      const status = result.status === 'handoff' ? 'handoff' : 'failed'
      return { flowId: flow.id, steps, status, stoppedAt: controlId }
    }
    if (step.checkpoint) await checkpoint(step.checkpoint)
    await pause(PACING.surfaceSettleMs)
  }
  await checkpoint('end')

  const run: FlowRun = { flowId: flow.id, steps, status: 'completed' }
  if (!flow.read || !readSurface) return run
  const last = getControl(flow.steps.at(-1)?.controlId ?? '')
  return { ...run, surfaceText: readSurface(last?.getEl() ?? null) }
}

async function play(
  { controlId, input, handoff, note }: FlowStep,
  signal?: AbortSignal,
): Promise<FlowStepResult> {
  const started = performance.now()
  const result = (status: FlowStepResult['status'], readStateAfter: unknown, note?: string) => ({
    controlId,
    status,
    readStateAfter,
    ...(note !== undefined && { note }),
    tookMs: Math.round(performance.now() - started),
  })

  const control = await reach(controlId, handoff, signal)
  if (!control) return result('not-found-timeout', null)
  if (handoff) return result('handoff', control.readState(), note)
  try {
    await control.invoke(input)
  } catch (error) {
    return result('error', null, messageOf(error))
  }
  await pause(PACING.afterInvokeMs)
  return result('done', control.readState())
}

/** Finds a control and shows it. It may be drawn anew meanwhile, or go: then it has to be found once more. */
async function reach(
  id: string,
  leftToUser?: boolean,
  signal?: AbortSignal,
): Promise<RegisteredControl | undefined> {
  const shown = await waitForControl(id, signal)
  if (!shown) return
  const element = shown.getEl()
  if (element) uncover(element)
  indicate(element, leftToUser)
  await pause(PACING.indicateMs)
  return waitForControl(id, signal)
}

/** The control once it is on the page, or nothing when it doesn't come. */
export async function waitForControl(
  id: string,
  signal?: AbortSignal,
): Promise<RegisteredControl | undefined> {
  const started = performance.now()
  while (true) {
    signal?.throwIfAborted()
    const control = getControl(id)
    if (control?.getEl()) return control
    if (performance.now() - started > PACING.controlWaitTimeoutMs) return
    wantControl(id)
    await sleep(PACING.controlPollMs)
  }
}
