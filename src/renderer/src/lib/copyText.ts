/** The clipboard refuses while the window isn't focused; the page's own copy command still works then. */
export async function copyText(text: string): Promise<void> {
  try {
    await navigator.clipboard.writeText(text)
  } catch {
    const area = document.createElement('textarea')
    area.value = text
    area.style.position = 'fixed'
    area.style.opacity = '0'
    // Inside the sheet, which keeps the focus.
    const focused = document.activeElement
    ;(focused?.parentElement ?? document.body).append(area)
    area.select()
    const copied = document.execCommand('copy')
    area.remove()
    if (focused instanceof HTMLElement) focused.focus({ preventScroll: true })
    if (!copied) throw new Error('The text could not be copied. Select it and copy it with the keyboard.')
  }
}
