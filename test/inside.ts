// Runs inside the started application: tells the test what a person would see of its windows, and calls into an
// application that runs from its sources.

export interface WindowState {
  readonly title: string
  readonly isVisible: boolean
  readonly isMinimized: boolean
  readonly isFocused: boolean
}

/** A function that a subsystem of the main process exports. */
export interface Call {
  readonly call: number
  readonly subsystem: string
  readonly name: string
  readonly args: readonly unknown[]
}

// Only a build puts it in.
Object.assign(globalThis, { __APP_VERSION__: 'sources' })

// A test that was ended itself can't end what it started.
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
  }))
  process.send?.({ look: message.look, windows })
})

async function answer({ call, subsystem, name, args }: Call): Promise<void> {
  try {
    const exported = await import(`../src/main/${subsystem}/index.ts`)
    process.send?.({ call, result: await exported[name](...args) })
  } catch (error) {
    process.send?.({ call, error: String(error) })
  }
}
