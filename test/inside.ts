// Runs inside the started application. It tells the test what its windows look like, and calls functions of an
// application that runs from its sources.

import { globSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'

export interface WindowState {
  readonly title: string
  readonly isVisible: boolean
  readonly isMinimized: boolean
  readonly isFocused: boolean
  /** Whether the person sees it, or another application lies over it. Electron can't tell, so there it's whatever is visible. */
  readonly isSeen: boolean
  /** Whether clicks reach it, and don't pass through. Electron can't tell that either. */
  readonly takesClicks: boolean
  readonly bounds: { readonly x: number; readonly y: number; readonly width: number; readonly height: number }
}

/** A function that a subsystem of the main process exports. */
export interface Call {
  readonly call: number
  readonly subsystem: string
  readonly name: string
  readonly args: readonly unknown[]
}

// Only the build sets this, so it is missing when the application runs from its sources.
Object.assign(globalThis, { __APP_VERSION__: 'sources' })

// If the test was killed, it can't end the application, so that ends itself.
process.on('disconnect', () => process.exit())

process.on('message', async (message: { readonly look?: number } | Call | null) => {
  if (message && 'call' in message) await answer(message)
  if (!message || !('look' in message)) return
  const { BrowserWindow } = await import('electron')
  const windows: WindowState[] = BrowserWindow.getAllWindows().map(window => ({
    title: window.getTitle(),
    isVisible: window.isVisible(),
    isMinimized: window.isMinimized(),
    isFocused: window.isFocused(),
    isSeen: 'isSeen' in window ? (window.isSeen as () => boolean)() : window.isVisible(),
    takesClicks: 'takesClicks' in window ? (window.takesClicks as () => boolean)() : true,
    bounds: window.getBounds(),
  }))
  process.send?.({ look: message.look, windows })
})

async function answer({ call, subsystem, name, args }: Call): Promise<void> {
  try {
    const main = fileURLToPath(new URL('../src/main', import.meta.url))
    const [file = ''] = globSync(`*/${subsystem}/index.ts`, { cwd: main })
    const exported = await import(pathToFileURL(join(main, file)).href)
    process.send?.({ call, result: await exported[name](...args) })
  } catch (error) {
    process.send?.({ call, error: String(error) })
  }
}
