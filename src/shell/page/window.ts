/**
 * Tells the main process what becomes of the window through its page, which nothing else reports.
 * The page gets this function as source text, so it refers to nothing outside itself.
 */
export function followWindow(tell: (...message: unknown[]) => void, hasDisplay: boolean): void {
  // A page closes its window by Electron's rule, whatever opened it.
  window.close = () => tell('close')
  // The application decides. A window that the browser opens is seen before it can be closed, and may hold up this page.
  window.open = (address = '', name = '', features = '') => {
    tell('open', new URL(address, document.baseURI).href, name, features)
    return null
  }

  // What is only typed isn't told: it would cost a message for every letter.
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
  // What is dropped, be it a file or a link, the browser would open in a window of its own. Fields take text.
  window.addEventListener('dragover', event => {
    const { dataTransfer, defaultPrevented } = event
    if (!dataTransfer || defaultPrevented) return
    if (isInField(event) && !dataTransfer.types.includes('Files')) return
    event.preventDefault()
    dataTransfer.dropEffect = 'none'
  })
  // It would do the same with a link that asks for it, or pressed by the middle button, or while a key is held.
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
  // The browser would open pages and windows of its own, print, or take the window away.
  const keepToPage = (event: KeyboardEvent) => {
    const { key, ctrlKey, metaKey, shiftKey } = event
    const isCommand = /^[dehjklnopqrstuw]$/i.test(key) || (key === 'Delete' && shiftKey)
    if (/^F[157]$/.test(key) || ((ctrlKey || metaKey) && isCommand)) event.preventDefault()
  }
  window.addEventListener('keydown', keepToPage, true)
  // So would its menu. In a field it helps to cut, copy and paste.
  window.addEventListener('contextmenu', event => isInField(event) || event.preventDefault())
  for (const name of ['focus', 'blur', 'resize'] as const)
    window.addEventListener(name, () => tell('moved', name))
  document.addEventListener('visibilitychange', () => tell('moved', 'resize'))
  // Makes the browser ask before its own close button closes the window, so that the application can refuse.
  // It does so only for a page that was used, and complains about any other.
  const guard = (event: BeforeUnloadEvent) => event.preventDefault()
  for (const name of ['pointerdown', 'keydown'] as const) {
    window.addEventListener(name, () => window.addEventListener('beforeunload', guard), {
      once: true,
      capture: true,
    })
  }
}
