import { markedAsWorkOf, WORK_OF } from '../../../../contract/workOf.ts'
import { takesText } from '../keyboard.ts'
import { readWhole } from './reading.ts'

export const MAX_CHARS = 20_000

const SURFACE = 'data-tvk-read-surface'
/** Around what the chief reads in another way, which says that strangers may have had a say in it. */
const UNREAD = 'data-tvk-unread'

/** A piece of the page's text, and where it stands. */
interface Piece {
  readonly text: string
  /** The ids of the agents whose work it shows, with blanks between them. */
  readonly workOf: string
  /** The row of a list in which it stands, if any. */
  readonly row: Element | null
}

/** The text of the open part of the page: the one around `anchor`, else the view, else the settings. */
export async function readOpenSurface(page: Document, anchor: Element | null): Promise<string> {
  const open = [...page.querySelectorAll(`[${SURFACE}]`)].filter(surface => !isHidden(surface))
  const named = (name: string) => open.find(surface => surface.getAttribute(SURFACE) === name)
  const owner = anchor?.closest(`[${SURFACE}]`)
  const root = owner && open.includes(owner) ? owner : (named('secondary') ?? named('settings'))
  if (!root) return ''
  const pieces = () => partsOf(root).flatMap(part => [...piecesOf(part, layersIn(root))])
  const isEnough = () => (endsOf(pieces()).at(-1) ?? 0) > MAX_CHARS
  const isComing = () => partsOf(root).some(part => part.querySelector('[aria-busy="true"]')) && !isEnough()
  return readWhole(isComing, () => textOf(pieces(), !isComing()))
}

/** The sheets and dialogs over a screen, the topmost first. */
const layersIn = (root: Element): readonly Element[] =>
  [...root.querySelectorAll('[aria-modal="true"]')].filter(layer => isShownIn(root, layer)).reverse()

/**
 * The parts of the page that are read. A sheet hides the screen below, but not if it is only still open because the
 * user is writing in it.
 */
function partsOf(root: Element): readonly Element[] {
  const layers = layersIn(root)
  const { activeElement: focused } = root.ownerDocument
  const isWrittenIn = takesText(focused) && layers.some(layer => layer.contains(focused))
  return layers.length > 0 && !isWrittenIn ? layers : [...layers, root]
}

/** For each piece, the length of the text up to its end. */
function endsOf(pieces: readonly Piece[]): number[] {
  let end = -1
  return pieces.map(({ text }) => {
    end += text.length + 1
    return end
  })
}

/**
 * The pieces as one text. If it is too long, a list is cut between two rows, and the text says how many are missing.
 */
function textOf(pieces: readonly Piece[], isWhole: boolean): string {
  const ends = endsOf(pieces)
  const cut = ends.findIndex(end => end > MAX_CHARS)
  const last = pieces[cut]
  if (!last) {
    return [...pieces.map(asText), ...(isWhole ? [] : ['…[truncated: more rows are still being read]'])].join(
      '\n',
    )
  }
  const begins = last.row ? pieces.findIndex(({ row }) => row === last.row) : 0
  if (last.row && begins > 0) {
    const whole = pieces.slice(0, begins).map(asText)
    return [...whole, `…[truncated: ${rowsFrom(last.row)} left out]`].join('\n')
  }
  const text = last.text.slice(0, last.text.length - ((ends[cut] ?? 0) - MAX_CHARS))
  return [...[...pieces.slice(0, cut), { ...last, text }].map(asText), '…[truncated]'].join('\n')
}

const asText = ({ text, workOf }: Piece) => (workOf ? markedAsWorkOf(workOf, text) : text)

/** How many rows a list has from this one on, including those that aren't drawn. */
function rowsFrom(row: Element): string {
  const list = [...(row.parentElement?.children ?? [])]
  const rows = list.filter(each => !each.matches('[role="presentation"], [aria-busy]'))
  const all = row.getAttribute('aria-setsize')
  const rest = Number(all ?? rows.length) - rows.indexOf(row)
  return `${rest} ${all === null && list.some(each => each.matches('[aria-busy]')) ? 'or more ' : ''}rows`
}

/** What a person would read in a node, piece by piece. The elements in `without` are left out. */
function* piecesOf(
  node: Node,
  without: readonly Element[],
  at: Omit<Piece, 'text'> = { workOf: '', row: null },
): Generator<Piece> {
  if (node instanceof Text) {
    const text = node.data.replace(/\s+/g, ' ').trim()
    if (text) yield { ...at, text }
    return
  }
  if (!(node instanceof Element) || isHidden(node) || node.matches(`script, style, [${UNREAD}]`)) return
  const workOf = [at.workOf, node.getAttribute(WORK_OF)].filter(Boolean).join(' ')
  const here = { workOf, row: at.row ?? (node.matches('li') ? node : null) }
  const text = ownText(node)
  if (text !== undefined) {
    if (text !== null) yield { ...here, text }
    return
  }
  // The name of a list says which entries it shows.
  if (node.matches('ul[aria-label], ol[aria-label]')) yield { ...here, text: fieldLabel(node) }
  for (const child of node.childNodes) {
    if (!without.some(part => part === child)) yield* piecesOf(child, without, here)
  }
}

/** The text in a field. Null if nobody may read it, and undefined if the element isn't a field. */
function ownText(node: Element): string | null | undefined {
  if (node instanceof HTMLTextAreaElement) return isSecret(node) ? null : labelled(node, ':\n', node.value)
  if (node instanceof HTMLInputElement) {
    return isSecret(node) || node.type === 'hidden' ? null : labelled(node, ': ', shownValue(node))
  }
  if (!(node instanceof HTMLSelectElement)) return undefined
  return labelled(node, ': ', node.selectedOptions[0]?.text.trim() ?? node.value)
}

/**
 * Whether an element hides itself. Those around it needn't be checked, since nothing inside a hidden one is visited.
 */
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

/** Whether a field has a secret. A password that is being shown has another type, so its field is marked, too. */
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
