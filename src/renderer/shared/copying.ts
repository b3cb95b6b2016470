import { flushSync } from 'react-dom'
import { cleanHtml } from './markdown/cleanHtml.ts'

const IN_FIELD = 'input, textarea, [contenteditable]'

/** The browser would copy our colours, which nobody can read on a white sheet. */
document.addEventListener('copy', event => {
  const selection = getSelection()
  const isField = event.target instanceof Element && event.target.closest(IN_FIELD)
  if (event.defaultPrevented || isField || !selection || selection.isCollapsed || !event.clipboardData) return
  event.preventDefault()
  // Text out of sight is still unformatted. It has been told to change that, and this has it done before the text is
  // read.
  flushSync(() => {})
  event.clipboardData.setData('text/plain', String(selection))
  event.clipboardData.setData('text/html', cleanHtml(selection.getRangeAt(0)))
})
