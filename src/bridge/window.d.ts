import type { ApprovalBridge } from './approval.ts'
import type { OrbBridge } from './orb.ts'
import type { Bridge } from './page.ts'

declare global {
  interface Window {
    readonly tavik: Bridge
    /** In the orb's page, instead. */
    readonly overlayBridge: OrbBridge
    /** In the window that asks about an action on the screen. */
    readonly tavikApproval: ApprovalBridge
  }
}
