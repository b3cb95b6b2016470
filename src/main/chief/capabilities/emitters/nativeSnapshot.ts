import {
  type AddressableElement,
  labelOf,
  noteOnRepeated,
  roleOf,
} from '../../../frame/desktopAccess/index.ts'
import type { CapabilityParams } from '../catalogue/index.ts'
import { asControlsEnvelope } from '../envelope.ts'
import { appTarget, controlsOf } from './appTarget.ts'

export async function nativeSnapshot(params: CapabilityParams) {
  const app = await appTarget(String(params.app))
  const elements = await controlsOf(app)
  console.log(`[Native:snapshot] ${elements.length} control(s) in ${app}`)
  const content = asControlsEnvelope(String(params.app), [
    `Controls in ${params.app} (${elements.length}):`,
    ...elements.map(line),
    '',
    "Refer to a control by its number. These are control LABELS, not the app's content.",
    ...noteOnRepeated(elements),
  ])
  return { app, count: elements.length, content }
}

const line = (control: AddressableElement) =>
  `  [${control.ref}] ${roleOf(control)}: ${labelOf(control.name)}${control.enabled ? '' : ' (disabled)'}`
