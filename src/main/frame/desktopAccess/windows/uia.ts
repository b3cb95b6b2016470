import { howToBuild } from '../../../../contract/companions.ts'
import type { ScreenPoint } from '../../../../contract/index.ts'
import { ExplainedError } from '../../errors/index.ts'
import type { AddressableElement, ElementAction, ElementActionResult, ElementSnapshot } from '../adapter.ts'
import { type Command, companion, type Reply } from '../companion.ts'
import { actionIn, controlByItsNumber, forgetNumbers, NAME_MS, nameIn, snapshotIn } from '../elements.ts'

const helper = companion(
  'tvk-uia.exe',
  {
    missing: 'UI Automation helper not found',
    remedy: howToBuild('tvk-uia.exe'),
    notRunning: 'UI Automation helper is not running',
    late: 'UI Automation request timeout: the application gave no answer',
    exited: 'UI Automation helper exited',
  },
  8000,
  forgetNumbers,
)

/**
 * Starts the helper program ahead of time: while a key waits for that, another application could come to the front. If it
 * can't be started, whoever needs it is told.
 */
export const startUia = () => helper.start().catch(() => {})

/** Ends the helper program. It is started again when it is needed. */
export const stopUia = helper.stop

async function ask(command: Command, waitMs?: number, until?: AbortSignal): Promise<Reply> {
  try {
    await helper.start()
  } catch (error) {
    return { ok: false, error: (error as Error).message }
  }
  until?.throwIfAborted()
  return helper.send(command, waitMs)
}

export const uiaSnapshot = async (appId: string): Promise<ElementSnapshot> =>
  snapshotIn(appId, await ask({ cmd: 'snapshot', appId }), 'UI Automation query failed')

/** The text in a browser's address field, or null. */
export async function addressField(appId: string): Promise<string | null> {
  const { ok, address } = await ask({ cmd: 'address', appId })
  return ok && typeof address === 'string' ? address : null
}

/** The name of the control at a point, which is in pixels. */
export const uiaNameAt = async (appId: string, { x, y }: ScreenPoint) =>
  nameIn(await ask({ cmd: 'nameAt', appId, x, y }, NAME_MS))

/** Presses keys together, by Windows' own numbers. False if that can't be done here, and nothing was pressed. */
export async function uiaKeys(keys: readonly number[], until: AbortSignal): Promise<boolean> {
  const { ok, mayBeDone } = await ask({ cmd: 'keys', keys }, undefined, until)
  if (mayBeDone)
    throw new ExplainedError('Windows gave no answer. Whether the keys were pressed isn’t known.')
  return ok
}

export async function uiaPerform(
  appId: string,
  control: AddressableElement,
  action: ElementAction,
  text = '',
): Promise<ElementActionResult> {
  const now = await controlByItsNumber(appId, control, () => uiaSnapshot(appId))
  if ('error' in now) return now
  const { ref, name: expect } = now
  return actionIn(await ask({ cmd: 'perform', appId, ref, action, text, expect }))
}
