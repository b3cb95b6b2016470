/** The elements that other programs understand. Of all others, only the content is copied. */
const KEPT = new Set(
  `A BLOCKQUOTE BR CODE DD DEL DIV DL DT EM H1 H2 H3 H4 H5 H6 HR LI OL P PRE STRONG SUP TABLE TBODY TD TH THEAD TR
   UL`.split(/\s+/),
)
/** If only a part of such an element is copied, the element goes along with it. */
const AROUND = new Set('A CODE DEL EM OL PRE STRONG TABLE TBODY THEAD TR UL'.split(' '))
/** A part of such an element is copied without what is around it. */
const ITSELF = new Set('LI TD TH'.split(' '))
const MAY_BE_EMPTY = new Set('BR HR TD TH'.split(' '))

/** A part of the page as HTML without its looks, which suits a white sheet and a black one. */
export function cleanHtml(range: Range): string {
  const holder = document.createElement('div')
  const common = range.commonAncestorContainer
  let nodes = common instanceof Element ? inside(common, range) : copied(common, range)
  for (let at = common instanceof Element ? common : common.parentElement; at; at = at.parentElement) {
    if (ITSELF.has(at.tagName)) break
    if (AROUND.has(tagOf(at))) nodes = [bare(at, nodes)]
  }
  holder.append(...nodes)
  return holder.innerHTML
}

const inside = (element: Element, range: Range) =>
  [...element.childNodes].flatMap(child => copied(child, range))

function copied(node: Node, range: Range): (Node | string)[] {
  if (!range.intersectsNode(node)) return []
  if (node instanceof Text) return lines(node, range)
  if (!(node instanceof HTMLElement)) return []
  if (node instanceof HTMLInputElement) return [node.checked ? '☑' : '☐']
  if (node.tagName === 'FIGCAPTION') return []
  const content = inside(node, range)
  if (!KEPT.has(node.tagName)) return content
  return content.length > 0 || MAY_BE_EMPTY.has(node.tagName) ? [bare(node, content)] : []
}

/** The text of a node. Where its line breaks are seen they become elements, since other programs would show a blank. */
function lines(node: Text, range: Range): (Node | string)[] {
  const end = node === range.endContainer ? range.endOffset : node.length
  const text = node.data.slice(node === range.startContainer ? range.startOffset : 0, end)
  const parent = node.parentElement
  if (!parent || !text) return []
  const { userSelect, whiteSpace } = getComputedStyle(parent)
  // What can't be selected isn't in the plain text either.
  if (userSelect === 'none') return []
  const areKept = whiteSpace.startsWith('pre') && !parent.closest('pre')
  if (!areKept) return [text]
  return text.split('\n').flatMap((line, index) => (index ? [document.createElement('br'), line] : line))
}

/** The messages of a conversation are a list, too, but nobody sees them numbered. */
function tagOf(element: Element): string {
  const list = element.tagName === 'LI' ? element.parentElement : element
  const isPlain = list?.matches('ul, ol') && getComputedStyle(list).listStyleType === 'none'
  return isPlain ? 'DIV' : element.tagName
}

function bare(element: Element, content: readonly (Node | string)[]): Element {
  const copy = document.createElement(tagOf(element))
  const address = element.getAttribute('href')
  if (address) copy.setAttribute('href', address)
  const first = element.getAttribute('start')
  if (first) copy.setAttribute('start', first)
  if (element.hasAttribute('dir') && getComputedStyle(element).direction === 'rtl') copy.dir = 'rtl'
  // Columns stay aligned as they are, such as prices to the right.
  if (element instanceof HTMLTableCellElement && element.style.textAlign)
    copy.setAttribute('align', element.style.textAlign)
  // Without a border and some room, columns run into each other.
  if (element.tagName === 'TABLE') {
    for (const [name, value] of [
      ['border', '1'],
      ['cellspacing', '0'],
      ['cellpadding', '4'],
    ] as const)
      copy.setAttribute(name, value)
  }
  copy.append(...content)
  return copy
}
