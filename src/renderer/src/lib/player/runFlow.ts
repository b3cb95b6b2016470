import type { Flow, FlowRun, FlowStepResult } from '../../../../contract/index.ts'
import { getControl, messageOf } from '../../../shared/index.ts'
import { openedBy, openMenus } from '../../components/layers/useLayer.ts'
import { endSearches, giveBack } from './fill.ts'
import { followUser } from './meanwhile.ts'
import { PACING, pause } from './pacing.ts'
import { type Doing, playStep } from './step.ts'

export interface FlowOptions {
  /** Reads the text of the open part of the page. `anchor` is the control that was used last. */
  readSurface?(anchor: Element | null): string | Promise<string>
  /** When it is aborted, no more controls are shown or used. The result then says what was done until then. */
  signal?: AbortSignal
  /** Called when something has begun that the run has started, and that was still being prepared at its end. */
  onBegun?(): void
  /** Called when something that the run has started couldn't begin after all. */
  onUnbegun?(reason: string): void
}

/**
 * The keyboard is left to the user for so long after a flow. What it has opened may still be loading, and would take
 * the focus at the end.
 */
const LANDING_MS = 1000

/** In place of a text that belongs to something else. */
const UNREAD =
  'This could not be read: the user has closed it or opened something else meanwhile. Tell them, and read it again if they still want to know.'

let projectOfFlow: Flow['projectId']

/** The project of what is begun now: the given one if the user begins it, and otherwise that of the flow, if it has one. */
export const projectNow = <T>(isUsers: boolean, active: T) =>
  isUsers || projectOfFlow === undefined ? active : projectOfFlow

/** Plays a flow, one control after the other, so slowly that the user can follow. */
export async function runFlow(
  flow: Flow,
  onCheckpoint?: (label: string) => unknown,
  options: FlowOptions = {},
): Promise<FlowRun> {
  const last = flow.steps.at(-1)
  const filled = new Map<string, string>()
  const doing: Doing = {
    filled,
    user: followUser(flow, filled),
    menus: [],
    begun: new Map(),
    isLeft: !flow.read && Boolean(last?.handoff || last?.input !== undefined),
    isStarting: flow.starts === true,
  }
  let run: FlowRun | undefined
  projectOfFlow = flow.projectId
  try {
    run = await playAll(flow, doing, onCheckpoint, options)
    return run
  } finally {
    doing.user.end()
    const isWanted = run?.status === 'handoff' || (flow.read && run?.status === 'completed')
    // If something is still being started, its text stays in the field until then.
    const isUsed = (run?.status === 'completed' && !flow.read) || doing.user.hasDone()
    // Nor is anything written into what the user has opened since.
    if (!doing.handedOver && !doing.user.hasLeft())
      for (const [id, text] of doing.begun) await giveBack(id, text, isUsed)
    // Closes menus that were opened on the way, since they would cover what the user does next. A menu that the last
    // step has opened stays, since it was asked for.
    if (!isWanted) for (const menu of doing.menus) menu.close()
    doing.handedOver?.then(
      () => options.onBegun?.(),
      error => options.onUnbegun?.(messageOf(error)),
    )
    if (doing.releaseKeyboard) setTimeout(doing.releaseKeyboard, LANDING_MS)
  }
}

async function playAll(
  flow: Flow,
  doing: Doing,
  onCheckpoint: ((label: string) => unknown) | undefined,
  { readSurface, signal }: FlowOptions,
): Promise<FlowRun> {
  const steps: FlowStepResult[] = []
  const checkpoint = async (label: string) => onCheckpoint?.(`${flow.id}:${label}`)
  const usersMenus = openMenus()
  const controlIds = flow.steps.map(step => step.controlId)

  await checkpoint('start')
  for (const step of flow.steps) {
    const { controlId } = step
    doing.menus = openMenus().filter(menu => !usersMenus.includes(menu))
    const result = await playStep(step, doing, signal, flow.starts && step === flow.steps.at(-1))
    steps.push(result)
    if (result.status === 'not-found-timeout') await checkpoint(`missing:${controlId}`)
    if (result.status === 'handoff') await checkpoint(`handoff:${controlId}`)
    if (result.status !== 'done') {
      const isEnding = result.status === 'handoff' || result.status === 'stopped'
      return { flowId: flow.id, steps, status: isEnding ? result.status : 'failed', stoppedAt: controlId }
    }
    if (step.checkpoint) await checkpoint(step.checkpoint)
    await pause(PACING.surfaceSettleMs)
  }
  await checkpoint('end')

  const run: FlowRun = { flowId: flow.id, steps, status: 'completed' }
  const last = getControl(controlIds.at(-1) ?? '')?.getEl() ?? null
  if (flow.read && readSurface) {
    await endSearches(doing.filled)
    const text = await readSurface(last)
    return { ...run, surfaceText: doing.user.hasLeft() ? UNREAD : text }
  }
  // If the last control is gone with its form, there is nothing left to see in the drawer, which covers the chat.
  if (!flow.read && !last) for (const drawer of openedBy(controlIds)) drawer.close()
  return run
}
