import { expose } from './expose.ts'
import { type Installed, report } from './members.ts'

/** All that the question beside another application's window can do. */
export const approval = { send: report('cu:approvalDecision') }

export type ApprovalBridge = Installed<typeof approval>

expose('tavikApproval', approval)
