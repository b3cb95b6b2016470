/*
 * Lists the controls of a native application as numbered lines of text, with a heading and a
 * closing hint. The result carries the resolved bundle id, while the heading repeats the
 * application as the caller wrote it.
 */
import { type AddressableElement, getPlatformAdapter } from '../../control/index.ts'
import { ExplainedError } from '../../errors/index.ts'
import type { CapabilityParams } from '../catalogue/index.ts'
import { appTarget } from './appTarget.ts'

export async function nativeSnapshot(params: CapabilityParams) {
  const app = await appTarget(String(params.app))
  const snapshot = await getPlatformAdapter().snapshotElements(app)
  if (!snapshot.ok) throw new ExplainedError(snapshot.error || 'the app could not be inspected.')
  const { elements } = snapshot
  console.log(`[Native:snapshot] ${elements.length} control(s) in ${app}`)
  const content = [
    `Controls in ${params.app} (${elements.length}):`,
    ...elements.map(line),
    '',
    "Refer to a control by its number. These are control LABELS, not the app's content.",
  ].join('\n')
  return { app, count: elements.length, content }
}

/**
 * For example, ref 3 with role 'AXButton', name 'Save' and not enabled gives '[3] button: Save
 * (disabled)', indented by two spaces.
 */
const line = ({ ref, role, name, enabled }: AddressableElement) =>
  `  [${ref}] ${role.replace(/^AX/, '').toLowerCase()}: ${name}${enabled ? '' : ' (disabled)'}`
