/*
 * Draws a scrollable list box of folder entries and reports through callbacks what is selected or
 * opened. `show` sorts and replaces the entries. Clicks, arrow keys and typed letters then lead to
 * `#choose`, which updates the selected indexes, brings the row into view and reports the
 * selection. Selection, current row, anchor and row ids are all positions in the same sorted
 * array, so they hold only until the next `show`.
 */
import type { Entry } from '../../dialogs/questions.ts'
import { element, icon } from './elements.ts'

/** The events of a file list: other entries are selected, one was opened, or the person goes to the folder above. */
export interface FileListEvents {
  chosen(entries: readonly Entry[]): void
  opened(entry: Entry): void
  left(): void
}

/**
 * The entries of a folder. They are selected with mouse or keys, as in other lists of the desktop. Only the rows in
 * sight are drawn, so that a folder of any size opens at once.
 */
export class FileList {
  readonly element = element('div', {
    className: 'files',
    role: 'listbox',
    tabIndex: 0,
    ariaLabel: 'Files and folders',
  })
  /**
   * Positions are computed from this height in pixels, not measured, so each row must really be
   * drawn this high.
   */
  readonly #rowHeight = 28
  readonly #dates = new Intl.DateTimeFormat('en', { dateStyle: 'medium' })
  readonly #several: boolean
  readonly #events: FileListEvents
  readonly #chosen = new Set<number>()
  #entries: readonly Entry[] = []
  /** The row that has the focus, and the row where a selected range began. */
  #current = 0
  #anchor = 0
  #typed = { text: '', at: 0 }

  constructor(several: boolean, events: FileListEvents) {
    this.#several = several
    this.#events = events
    this.element.ariaMultiSelectable = String(several)
    this.element.addEventListener('scroll', () => this.#draw())
    this.element.addEventListener('keydown', event => this.#press(event))
    this.element.addEventListener('click', event => {
      const index = this.#indexAt(event)
      if (index !== undefined) this.#choose(index, event)
    })
    this.element.addEventListener('dblclick', event => {
      const entry = this.#entries[this.#indexAt(event) ?? -1]
      if (entry) this.#events.opened(entry)
    })
  }

  chosen = (): Entry[] => this.#entries.filter((_, index) => this.#chosen.has(index))

  /** Shows entries, folders first. The one called `chosen` is selected. */
  show(entries: readonly Entry[], chosen: string, empty: string): void {
    // Numeric order puts "file2" before "file10", and base sensitivity treats "a" and "A" as
    // equal. Names that compare as equal keep the order in which they came.
    const { compare } = new Intl.Collator(undefined, { numeric: true, sensitivity: 'base' })
    this.#entries = entries.toSorted(
      (a, b) => Number(b.isFolder) - Number(a.isFolder) || compare(a.name, b.name),
    )
    this.element.replaceChildren(
      this.#entries.length === 0
        ? element('p', { textContent: empty })
        : element('div', { className: 'entries' }),
    )
    this.#chosen.clear()
    const found = this.#entries.findIndex(({ name }) => name === chosen)
    if (found >= 0) this.#chosen.add(found)
    this.#anchor = Math.max(0, found)
    // Draws before moving, since the list can't scroll to a row until its content has its full
    // height.
    this.#draw()
    this.#moveTo(this.#anchor)
  }

  #draw(): void {
    const rows = this.element.querySelector<HTMLElement>('.entries')
    if (!rows) return
    const { scrollTop, clientHeight } = this.element
    // Five spare rows are drawn on either side. Scrolled to 2800 with a height of 280, rows 95 to
    // 114 are drawn, and a padding of 2660 stands in for the 95 rows above them.
    const first = Math.max(0, Math.floor(scrollTop / this.#rowHeight) - 5)
    const end = Math.ceil((scrollTop + clientHeight) / this.#rowHeight) + 5
    rows.style.height = `${this.#entries.length * this.#rowHeight}px`
    rows.style.paddingTop = `${first * this.#rowHeight}px`
    rows.replaceChildren(
      ...this.#entries.slice(first, end).map((entry, place) => this.#row(entry, first + place)),
    )
    this.#mark()
  }

  #row({ name, isFolder, bytes, changed }: Entry, index: number): HTMLElement {
    return element(
      'div',
      { className: 'entry', role: 'option', id: String(index), title: name },
      icon(isFolder ? 'folder' : 'file'),
      element('span', { textContent: name, dir: 'auto' }),
      element('small', { textContent: isFolder ? '' : this.#size(bytes) }),
      element('small', { textContent: this.#dates.format(changed) }),
    )
  }

  #size(bytes: number): string {
    // Sizes below 1000 skip the logarithm, which would be minus infinity for 0. For 1500 the step
    // is 1 and the text "1.5 kB"; for 25000000 it is 2 and "25 MB". The limit of 4 keeps the step
    // within the units.
    const step = bytes < 1000 ? 0 : Math.min(4, Math.floor(Math.log10(bytes) / 3))
    const value = bytes / 1000 ** step
    return `${value < 10 && step > 0 ? value.toFixed(1) : Math.round(value)} ${['B', 'kB', 'MB', 'GB', 'TB'][step]}`
  }

  #mark(): void {
    for (const row of this.element.querySelectorAll('.entry')) {
      row.ariaSelected = String(this.#chosen.has(Number(row.id)))
      row.classList.toggle('current', Number(row.id) === this.#current)
    }
  }

  #indexAt({ target }: Event): number | undefined {
    const row = (target as Element).closest('.entry')
    return row ? Number(row.id) : undefined
  }

  #choose(index: number, keys?: MouseEvent | KeyboardEvent): void {
    const adds = this.#several && (keys?.ctrlKey || keys?.metaKey)
    if (!adds) this.#chosen.clear()
    if (this.#several && keys?.shiftKey) {
      // The anchor stays where it is, so a range can be changed. With the anchor at 5, Shift and a
      // click on 2 selects 2 to 5, and then on 8 selects 5 to 8.
      const [from, to] = [Math.min(this.#anchor, index), Math.max(this.#anchor, index)]
      for (let each = from; each <= to; each++) this.#chosen.add(each)
    } else {
      // Toggles the row if Ctrl or Meta kept the selection. Otherwise the set was just cleared, so
      // nothing is deleted and the row is added.
      if (!this.#chosen.delete(index)) this.#chosen.add(index)
      this.#anchor = index
    }
    this.#moveTo(index)
    this.#events.chosen(this.chosen())
  }

  #moveTo(index: number): void {
    this.#current = index
    // Scrolls no further than needed. Row 20 ends at 588, so a list 280 high that is at the top
    // scrolls to 308.
    const [top, height] = [index * this.#rowHeight, this.element.clientHeight]
    const { scrollTop } = this.element
    if (top < scrollTop) this.element.scrollTop = top
    else if (top + this.#rowHeight > scrollTop + height)
      this.element.scrollTop = top + this.#rowHeight - height
    // The list itself keeps the keyboard focus, and this tells assistive technology which row is
    // current, by the row's id.
    this.element.setAttribute('aria-activedescendant', String(index))
    this.#mark()
  }

  #press(event: KeyboardEvent): void {
    const { key } = event
    const entry = this.#entries[this.#current]
    const isCommand = event.ctrlKey || event.metaKey
    // The order of these cases matters. Alt rules out a target, so that Alt and ArrowUp can go to
    // the folder above. Space is handled before typed letters, as it is a single character too.
    // Keys that nothing here uses return early and keep their usual effect.
    const target = event.altKey ? undefined : this.#target(key)
    if (target !== undefined) this.#choose(target, event)
    else if (key === 'Enter' && entry && this.#chosen.size > 0) this.#events.opened(entry)
    else if (key === 'Backspace' || (key === 'ArrowUp' && event.altKey)) this.#events.left()
    else if (key === ' ' && entry) this.#choose(this.#current, event)
    else if (key === 'a' && isCommand && this.#several) this.#chooseAll()
    else if (key.length === 1 && !isCommand) this.#find(event)
    else return
    event.preventDefault()
  }

  /**
   * The row that a key leads to. If nothing is selected yet, the first arrow key selects the row that has the focus.
   */
  #target(key: string): number | undefined {
    const last = this.#entries.length - 1
    // A page is one row less than fits, so a row of the old page stays in sight: 280 pixels hold
    // 10 rows and move by 9.
    const page = Math.max(1, Math.floor(this.element.clientHeight / this.#rowHeight) - 1)
    const step = this.#chosen.size === 0 ? 0 : 1
    const targets: { readonly [key: string]: number } = {
      ArrowDown: this.#current + step,
      ArrowUp: this.#current - step,
      PageDown: this.#current + page,
      PageUp: this.#current - page,
      Home: 0,
      End: last,
    }
    const target = targets[key]
    return target === undefined || last < 0 ? undefined : Math.min(Math.max(target, 0), last)
  }

  #chooseAll(): void {
    for (const index of this.#entries.keys()) this.#chosen.add(index)
    this.#mark()
    this.#events.chosen(this.chosen())
  }

  /** Goes to the next name that begins with what was typed. After a second, typing begins anew. */
  #find({ key, timeStamp }: KeyboardEvent): void {
    const isNew = timeStamp - this.#typed.at > 1000
    this.#typed = { text: (isNew ? '' : this.#typed.text) + key.toLowerCase(), at: timeStamp }
    // Searches from the top, so the first match in sorted order is selected. The event isn't
    // passed on to `#choose`, or Shift for a capital letter would select a range.
    const found = this.#entries.findIndex(({ name }) => name.toLowerCase().startsWith(this.#typed.text))
    if (found >= 0) this.#choose(found)
  }
}
