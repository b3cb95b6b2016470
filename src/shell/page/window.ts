/**
 * Reports to the main process what happens to the window, since only its page notices that. The page gets this function
 * as source text, so it must not refer to anything outside.
 */
export function followWindow(tell: (...message: unknown[]) => void, hasDisplay: boolean): void {
  // In Electron, a page can close its window however that was opened. A browser would refuse.
  window.close = () => tell('close')
  // The application opens the window, if it allows that. One that the browser opens would be seen before it could be
  // closed, and could block this page.
  window.open = (address = '', name = '', features = '') => {
    tell('open', new URL(address, document.baseURI).href, name, features)
    return null
  }

  // Letters that are only typed aren't reported, since that would take a message for each.
  const reportKey = (event: KeyboardEvent) => {
    const { type, key, code, repeat: isAutoRepeat, shiftKey, ctrlKey, altKey, metaKey, location } = event
    if (!ctrlKey && !metaKey && !/^F\d+$/.test(key)) return
    const modifiers = { shift: shiftKey, control: ctrlKey, alt: altKey, meta: metaKey }
    tell('key', {
      type: type === 'keydown' ? 'keyDown' : 'keyUp',
      key,
      code,
      isAutoRepeat,
      location,
      ...modifiers,
    })
  }
  for (const name of ['keydown', 'keyup'] as const) window.addEventListener(name, reportKey, true)

  let title = ''
  const reportTitle = () => {
    if (document.title === title) return
    title = document.title
    tell('title', title)
  }
  document.addEventListener('DOMContentLoaded', () => {
    reportTitle()
    new MutationObserver(reportTitle).observe(document.head, {
      childList: true,
      subtree: true,
      characterData: true,
    })
  })

  const isInField = ({ target }: Event) => target instanceof Element && !!target.closest('input, textarea')
  // The browser would open a dropped file or link in a window of its own. Text can still be dropped into fields.
  window.addEventListener('dragover', event => {
    const { dataTransfer, defaultPrevented } = event
    if (!dataTransfer || defaultPrevented) return
    if (isInField(event) && !dataTransfer.types.includes('Files')) return
    event.preventDefault()
    dataTransfer.dropEffect = 'none'
  })
  // The browser would also open a window for some links, for the middle button, and while certain keys are held.
  const openLink = (event: MouseEvent) => {
    const { target, button, ctrlKey, metaKey, shiftKey, altKey } = event
    const link = target instanceof Element && target.closest<HTMLAnchorElement>('a[href]')
    if (!link || event.defaultPrevented) return
    const isSpecial = link.target === '_blank' || ctrlKey || metaKey || shiftKey || altKey
    if (button !== 1 && !(button === 0 && isSpecial)) return
    event.preventDefault()
    window.open(link.href)
  }
  for (const name of ['click', 'auxclick'] as const) window.addEventListener(name, openLink)

  if (!hasDisplay) return
  // Ignores the browser's own keys for opening pages and windows, printing, and closing the window.
  const keepToPage = (event: KeyboardEvent) => {
    const { key, ctrlKey, metaKey, shiftKey } = event
    const isCommand = /^[dehjklnopqrstuw]$/i.test(key) || (key === 'Delete' && shiftKey)
    if (/^F[157]$/.test(key) || ((ctrlKey || metaKey) && isCommand)) event.preventDefault()
  }
  window.addEventListener('keydown', keepToPage, true)
  // Its menu could do the same, so it only opens in fields, where it helps to cut, copy and paste.
  window.addEventListener('contextmenu', event => isInField(event) || event.preventDefault())
  for (const name of ['focus', 'blur', 'resize'] as const)
    window.addEventListener(name, () => tell('moved', name))
  document.addEventListener('visibilitychange', () => tell('moved', 'resize'))
  // The display may have given it another place than was asked for.
  tell('moved', 'resize')
  // Makes the browser ask before its own close button closes the window, so that the application can refuse. The
  // browser only does so if the page was used, and reports an error for any other.
  const guard = (event: BeforeUnloadEvent) => event.preventDefault()
  for (const name of ['pointerdown', 'keydown'] as const) {
    window.addEventListener(name, () => window.addEventListener('beforeunload', guard), {
      once: true,
      capture: true,
    })
  }
}
