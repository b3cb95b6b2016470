/*
 * Finds the application and the control that a call means, and carries the user's approval of them
 * from the question to the action. Before the question, `appTarget` turns a name into a bundle id
 * and `findControl` picks the control from a fresh listing. `approvingControl` then puts both
 * among the params, where `approvedControl` reads them back. Failures are thrown as
 * `ExplainedError`.
 */
import {
  type AddressableElement,
  findListed,
  getPlatformAdapter,
  labelOf,
  resolveAppTarget,
} from '../../../frame/desktopAccess/index.ts'
import { ExplainedError } from '../../../frame/errors/index.ts'
import { expectAppsOpen, isConstitutionallyBannedTarget } from '../../../records/governance/index.ts'
import { refuseBannedPage } from '../../../screens/singleActions/index.ts'
import type { CapabilityParams } from '../catalogue/index.ts'
import { textParam } from './emitter.ts'

/** The application that a name or a bundle id stands for. */
export async function appTarget(app: string): Promise<string> {
  expectAppsOpen()
  const target = await resolveAppTarget(app)
  if (!target.ok) throw new ExplainedError(target.reason)
  // Both the name as given and the bundle id it leads to are tested, so that neither spelling gets
  // past the ban.
  if ([app, target.bundleId].some(isConstitutionallyBannedTarget)) {
    throw new ExplainedError(
      `'${app}' deals with money or passwords, and agents may never look into such an application or use it. Nothing was done.`,
    )
  }
  await refuseBannedPage(target.bundleId)
  return target.bundleId
}

export async function controlsOf(appId: string): Promise<readonly AddressableElement[]> {
  const snapshot = await getPlatformAdapter().snapshotElements(appId)
  if (!snapshot.ok) throw new ExplainedError(snapshot.error)
  return snapshot.elements
}

/** Marks the application and the control that the user has approved. */
export const approvingControl = (appId: string, control: AddressableElement): CapabilityParams => ({
  __approvedApp: appId,
  __approvedControl: control,
})

/**
 * Fails if the params never went through `approvingControl`, so no action falls back on the
 * application that the call itself names.
 */
export function approvedControl({ __approvedApp, __approvedControl }: CapabilityParams) {
  const appId = textParam(__approvedApp)
  if (!appId) throw new ExplainedError('no application was approved. Ask again to have one named.')
  return { appId, control: __approvedControl as AddressableElement }
}

export const wantedControl = ({ ref, action, text, expect }: CapabilityParams) => ({
  ref: Number(ref),
  action: action as 'press' | 'setValue' | 'focus',
  text: textParam(text),
  expect: textParam(expect) ?? '',
})

/** The control that an action would reach, before the user is asked about it. */
export async function findControl(appId: string, params: CapabilityParams): Promise<AddressableElement> {
  const { ref, action, text, expect } = wantedControl(params)
  // An empty text is allowed and empties the control. Only a missing one is refused.
  if (action === 'setValue' && text === undefined) throw new ExplainedError('setValue needs the text to set.')
  const controls = await controlsOf(appId)
  // `expect` is the label the model saw, and `ref` the number it had in that listing. Since the
  // window may have changed, the number alone isn't enough.
  const { found, times } = findListed(controls, ref, expect)
  if (!found) throw new ExplainedError(`${whyNot(controls[ref], times, ref, expect)} Nothing was done.`)
  if (!found.enabled) {
    throw new ExplainedError(`'${labelOf(found.name)}' is disabled at the moment. Nothing was done.`)
  }
  return found
}

/**
 * The order matters: several matches are reported first, even if something else now stands at
 * `ref`. Otherwise the control now at that number is named, or, if the list has become shorter,
 * the control is said to be gone.
 */
function whyNot(now: AddressableElement | undefined, times: number, ref: number, expect: string): string {
  if (times > 0) {
    return `'${expect}' is in the window ${times} times, and no label tells which one is meant. Use computer_use_task for it, whose question shows the place.`
  }
  return now
    ? `the window changed — control ${ref} is now '${labelOf(now.name)}', not '${expect}'.`
    : 'that control is no longer in the window.'
}
