import type { RunOrigin, Workflow } from '../../../../../../contract/index.ts'
import { when } from '../../../../lib/wording.ts'

const STARTED: Readonly<Record<Workflow['triggerType'], string>> = {
  manual: 'Started by hand',
  scheduled: 'Started on schedule',
  workflow: 'Started by another workflow',
  external_event: 'Started by something new',
}

/** What has started a run, so that one can tell it from the others. */
export const startedBy = ({ triggeredBy, startedAt, subject }: RunOrigin): string =>
  `${subject ? `“${subject}”` : STARTED[triggeredBy]} · ${when(startedAt)}`
