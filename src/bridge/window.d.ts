import type { Bridge } from './page.ts'

declare global {
  interface Window {
    readonly tavik: Bridge
  }
}
