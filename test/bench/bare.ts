import { join } from 'node:path'

/** The least that an application on the same shell can be: one window, one word, one channel. */
export const BARE = join(import.meta.dirname, 'bare', 'main.js')

declare global {
  interface Window {
    readonly bare: { ask(): Promise<unknown> }
  }
}
