// Each function reaches the page as source text, so it refers to nothing outside itself.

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

/** The browser gives the focus back to what had it. */
export function liftVeil(): void {
  const veil = document.querySelector<HTMLDialogElement>('.shell-veil')
  veil?.close()
  veil?.remove()
}
