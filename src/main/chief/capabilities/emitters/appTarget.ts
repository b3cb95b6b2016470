import {
  type AddressableElement,
  getPlatformAdapter,
  resolveAppTarget,
} from '../../../frame/desktopAccess/index.ts'
import { ExplainedError } from '../../../frame/errors/index.ts'
import { clipLine } from '../../../frame/text/index.ts'
import { isConstitutionallyBannedTarget } from '../../../records/governance/index.ts'
import { refuseBannedPage } from '../../../screens/singleActions/index.ts'
import type { CapabilityParams } from '../catalogue/index.ts'
import { textOf } from './emitter.ts'

/** The application that a name or a bundle id stands for. */
export async function appTarget(app: string): Promise<string> {
  const target = await resolveAppTarget(app)
  if (!target.ok) throw new ExplainedError(target.reason)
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

/** Marks the application that the user has approved. */
export const approvingApp = (appId: string): CapabilityParams => ({ __approvedApp: appId })

export function approvedApp({ __approvedApp }: CapabilityParams): string {
  const appId = textOf(__approvedApp)
  if (!appId) throw new ExplainedError('no application was approved. Ask again to have one named.')
  return appId
}

export const wantedControl = ({ ref, action, text, expect }: CapabilityParams) => ({
  ref: Number(ref),
  action: action as 'press' | 'setValue' | 'focus',
  text: textOf(text),
  expect: textOf(expect) ?? '',
})

/** The name of a control in lists and reports. */
export const labelOf = (name: string): string => clipLine(name, 200)

/** The control that an action would reach, before the user is asked about it. */
export async function findControl(appId: string, params: CapabilityParams): Promise<AddressableElement> {
  const { ref, action, text, expect } = wantedControl(params)
  if (action === 'setValue' && text === undefined) throw new ExplainedError('setValue needs the text to set.')
  const control = (await controlsOf(appId)).find(each => each.ref === ref)
  if (!control) throw new ExplainedError('that control is no longer in the window. Nothing was done.')
  const { enabled } = control
  const name = labelOf(control.name)
  if (name !== labelOf(expect)) {
    throw new ExplainedError(
      `the window changed — control ${ref} is now '${name}', not '${expect}'. Nothing was done.`,
    )
  }
  if (!enabled) throw new ExplainedError(`'${name}' is disabled at the moment. Nothing was done.`)
  return control
}
