import { expose } from './expose.ts'
import { type Installed, report } from './members.ts'

/** The bridge of the page that asks about an action in another application. It can only send the answer. */
export const approval = { send: report('cu:approvalDecision') }

export type ApprovalBridge = Installed<typeof approval>

expose('tavikApproval', approval)
