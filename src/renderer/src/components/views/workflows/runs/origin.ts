import type { RunOrigin } from '../../../../../../contract/index.ts'
import { STARTED } from '../../../../../../contract/naming.ts'
import { when } from '../../../../lib/wording.ts'

/** What has started a run, and when, so that one can tell it from others. */
export const startedBy = ({ triggeredBy, startedAt, subject }: RunOrigin): string =>
  `${subject ? `“${subject}”` : STARTED[triggeredBy]} · ${when(startedAt)}`
