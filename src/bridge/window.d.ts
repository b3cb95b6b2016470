import type { ApprovalBridge } from './approval.ts'
import type { OrbBridge } from './orb.ts'
import type { Bridge } from './page.ts'
import type { QuestionBridge } from './question.ts'

declare global {
  interface Window {
    readonly tavik: Bridge
    /** Only in the orb's page, which has no `tavik`. */
    readonly overlayBridge: OrbBridge
    /** Only in the window that asks about an action on the screen. */
    readonly tavikApproval: ApprovalBridge
    /** Only in the box in which tasks ask. */
    readonly tavikQuestion: QuestionBridge
  }
}
