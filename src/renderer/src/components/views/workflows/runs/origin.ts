import type { RunOrigin } from '../../../../../../contract/index.ts'
import { nameOfOrigin, STARTED } from '../../../../../../contract/naming.ts'
import { when } from '../../../../lib/wording.ts'

/** What has started a run, and when, so that one can tell it from others. */
export const startedBy = (origin: RunOrigin): string =>
  `${nameOfOrigin(origin) || STARTED[origin.triggeredBy]} · ${when(origin.startedAt)}`
