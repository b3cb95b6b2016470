import { wholeHtml } from '../../shared/markdown/wholeHtml.tsx'

/** Copies a text. With `markdown`, programs that take formatted text get that. */
export async function copyText(text: string, markdown?: string): Promise<void> {
  const html = markdown && wholeHtml(markdown)
  try {
    // The browser has to be told about the text at once, so it gets a promise while a long one is still being
    // formatted.
    await navigator.clipboard.write([
      new ClipboardItem({ 'text/plain': text, ...(html && { 'text/html': html }) }),
    ])
  } catch {
    if (!copyByCommand(text, await html))
      throw new Error('The text could not be copied. Select it and copy it with the keyboard.')
  }
}

/**
 * Copies with the page's own command. The clipboard refuses while the window doesn't have the focus, and this still
 * works.
 */
function copyByCommand(text: string, html: string | undefined): boolean {
  const area = document.createElement('textarea')
  area.value = text
  area.style.position = 'fixed'
  area.style.opacity = '0'
  area.addEventListener('copy', event => {
    if (!html) return
    event.preventDefault()
    event.clipboardData?.setData('text/plain', text)
    event.clipboardData?.setData('text/html', html)
  })
  // The field is put into the open sheet, since that doesn't let the focus leave.
  const focused = document.activeElement
  ;(focused?.parentElement ?? document.body).append(area)
  area.select()
  const isCopied = document.execCommand('copy')
  area.remove()
  if (focused instanceof HTMLElement) focused.focus({ preventScroll: true })
  return isCopied
}

export async function copyPicture(path: string): Promise<void> {
  try {
    await navigator.clipboard.write([new ClipboardItem({ 'image/png': pngOf(path) })])
  } catch (error) {
    console.warn('[Clipboard] picture not copied:', error)
    throw new Error('The picture could not be copied. Its file can be opened with the button below it.')
  }
}

/** The picture as PNG, which is the only kind that the clipboard takes. */
async function pngOf(path: string): Promise<Blob> {
  const file = await window.tavik.workspaceFs.readPicture(path)
  const picture = await createImageBitmap(new Blob([new Uint8Array(file)]))
  const canvas = new OffscreenCanvas(picture.width, picture.height)
  canvas.getContext('2d')?.drawImage(picture, 0, 0)
  return canvas.convertToBlob()
}
