export const MAX_CHARS = 20_000

const SURFACE = 'data-tvk-read-surface'

/** The text of the open screen: the one around `anchor`, else the view, else the settings. */
export function readOpenSurface(page: Document, anchor: Element | null): string {
  const open = [...page.querySelectorAll(`[${SURFACE}]`)].filter(surface => !isHidden(surface))
  const named = (name: string) => open.find(surface => surface.getAttribute(SURFACE) === name)
  const owner = anchor?.closest(`[${SURFACE}]`)
  const root = owner && open.includes(owner) ? owner : (named('secondary') ?? named('settings'))
  if (!root) return ''

  // Only the beginning is kept for later, and that should be what was opened, not what lies behind it.
  const layers = [...root.querySelectorAll('[aria-modal="true"]')]
    .filter(layer => isShownIn(root, layer))
    .reverse()
  const pieces: string[] = []
  for (const layer of [...layers, root]) collect(layer, pieces, layers)
  const text = pieces.join('\n')
  return text.length > MAX_CHARS ? `${text.slice(0, MAX_CHARS)}\n…[truncated]` : text
}

/** Appends what a person would read in a node, piece by piece, without these parts of it. */
export function collect(node: Node, out: string[], without: readonly Element[] = []): void {
  if (node instanceof Text) {
    const text = node.data.replace(/\s+/g, ' ').trim()
    if (text) out.push(text)
    return
  }
  if (!(node instanceof Element) || isHidden(node) || node.matches('script, style')) return
  if (node instanceof HTMLTextAreaElement) {
    if (!isSecret(node)) out.push(labelled(node, ':\n', node.value))
  } else if (node instanceof HTMLInputElement) {
    if (!isSecret(node) && node.type !== 'hidden') out.push(labelled(node, ': ', shownValue(node)))
  } else if (node instanceof HTMLSelectElement) {
    out.push(labelled(node, ': ', node.selectedOptions[0]?.text.trim() ?? node.value))
  } else {
    for (const child of node.childNodes) {
      if (!without.some(part => part === child)) collect(child, out, without)
    }
  }
}

/** Only by itself; what a hidden element contains is never reached. */
export function isHidden(element: Element): boolean {
  if (element instanceof HTMLElement && element.hidden) return true
  if (element.getAttribute('aria-hidden') === 'true') return true
  const { display, visibility } = getComputedStyle(element)
  return display === 'none' || visibility === 'hidden'
}

function isShownIn(root: Element, element: Element): boolean {
  if (isHidden(element)) return false
  return element === root || !element.parentElement || isShownIn(root, element.parentElement)
}

export function fieldLabel(element: Element): string {
  const name = ['aria-label', 'placeholder', 'name'].find(attribute => element.hasAttribute(attribute))
  return name ? (element.getAttribute(name) ?? '').trim() : ''
}

/** A password that is being shown in clear is still one; its registered field keeps the mark. */
const isSecret = (element: HTMLInputElement | HTMLTextAreaElement) =>
  element.type === 'password' || element.hasAttribute('data-tvk-secret')

function labelled(element: Element, between: string, value: string): string {
  const label = fieldLabel(element)
  return label ? label + between + value : value
}

function shownValue(input: HTMLInputElement): string {
  if (input.type !== 'checkbox' && input.type !== 'radio') return input.value
  return input.checked ? 'on' : 'off'
}
