import type { RunOrigin } from '../../../../../../contract/index.ts'
import { nameOfOrigin, STARTED } from '../../../../../../contract/naming.ts'
import { STRANGERS } from '../../../../../../contract/workOf.ts'
import { useToday } from '../../../../lib/today.ts'
import { when } from '../../../../lib/wording.ts'

/** What has started a run, and when, so that one can tell it from others. */
export const Origin = ({ of: origin }: { of: RunOrigin }) => {
  useToday()
  const name = nameOfOrigin(origin)
  const text = `${name || STARTED[origin.triggeredBy]} · ${when(origin.startedAt)}`
  return (
    <bdi title={text} data-tvk-work-of={name ? STRANGERS : undefined}>
      {text}
    </bdi>
  )
}
