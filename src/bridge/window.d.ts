import type { OrbBridge } from './orb.ts'
import type { Bridge } from './page.ts'

declare global {
  interface Window {
    readonly tavik: Bridge
    /** In the orb's page, instead. */
    readonly overlayBridge: OrbBridge
  }
}
