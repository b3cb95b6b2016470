// Runs inside the started application, and tells the test what a person would see of its windows.

export interface WindowState {
  readonly title: string
  readonly isVisible: boolean
  readonly isMinimized: boolean
  readonly isFocused: boolean
}

// A test that was ended itself can't end what it started.
process.on('disconnect', () => process.exit())

process.on('message', async (message: { readonly look?: number } | null) => {
  if (message?.look === undefined) return
  const { BrowserWindow } = await import('electron')
  const windows: WindowState[] = BrowserWindow.getAllWindows().map(window => ({
    title: window.getTitle(),
    isVisible: window.isVisible(),
    isMinimized: window.isMinimized(),
    isFocused: window.isFocused(),
  }))
  process.send?.({ look: message.look, windows })
})
