// The page gets each of these functions as source text, so they must not refer to anything outside.

/** Keeps keys and clicks from a page while a dialog of its window is open. */
export function drawVeil(): void {
  const veil = document.createElement('dialog')
  veil.className = 'shell-veil'
  veil.setAttribute('closedby', 'none')
  veil.style.opacity = '0'
  veil.addEventListener('keydown', event => event.stopPropagation())
  document.documentElement.append(veil)
  veil.showModal()
}

/** Lets keys and clicks through again. The browser gives the focus back to the element that had it. */
export function liftVeil(): void {
  const veil = document.querySelector<HTMLDialogElement>('.shell-veil')
  veil?.close()
  veil?.remove()
}
