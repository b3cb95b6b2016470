import { join } from 'node:path'

/** The smallest possible application on the same shell, with one window, one word and one channel. */
export const BARE = join(import.meta.dirname, 'bare', 'main.js')

declare global {
  interface Window {
    readonly bare: { ask(): Promise<unknown> }
  }
}
