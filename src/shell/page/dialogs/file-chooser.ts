/*
 * Shows a form for walking through folders until an answer is sent, which is null if the person
 * cancels. Everything about the disk is requested through `ask`. #go reads a folder and stores it,
 * and #show draws the stored folder again whenever the filter or the hidden files change.
 * Submitting the form leads to #finish, which depends on the kind of question: file, folder or
 * save. Errors in most of these steps are caught by #explained and shown inside the form.
 */
import type { Entry, FileQuestion, Folder } from '../../dialogs/questions.ts'
import { askBriefly } from './ask-briefly.ts'
import { button, element, icon } from './elements.ts'
import { FileList } from './file-list.ts'
import type { Ask } from './start.ts'

/** The dialog in which a person chooses files or folders to open, or where to save something under which name. */
export class FileChooser {
  readonly #question: FileQuestion
  readonly #ask: Ask
  readonly #list: FileList
  #folder: Folder = { path: '', parent: null, entries: [] }
  /**
   * Number of the latest call of #go, by which a late reply is recognized.
   */
  #asked = 0

  /**
   * Fields are made before the constructor's body runs, so these handlers may use the question and
   * the list only once they are called.
   */
  readonly #up = button('', () => this.#goUp(), 'up')
  readonly #places = element('nav', { ariaLabel: 'Places' })
  readonly #path = element('input', {
    className: 'field path',
    ariaLabel: 'Folder',
    spellcheck: false,
    onkeydown: event => {
      if (event.key !== 'Enter') return
      // Otherwise Enter could submit the form and answer with the old folder, instead of going to
      // the typed one.
      event.preventDefault()
      void this.#explained(() => this.#follow(this.#path.value.trim()))
    },
  })
  readonly #name = element('input', { className: 'field', spellcheck: false, oninput: () => this.#update() })
  readonly #filter = element('select', {
    className: 'field kind',
    ariaLabel: 'Kind of file',
    onchange: () => this.#show(),
  })
  readonly #hidden = element('input', {
    type: 'checkbox',
    className: 'toggle',
    onchange: () => this.#show(),
  })
  readonly #failure = element('p', { className: 'failure', role: 'alert' })
  /**
   * Has no type and therefore submits the form, unlike those made by button().
   */
  readonly #accept = element('button', { className: 'button primary' })

  constructor(question: FileQuestion, ask: Ask) {
    this.#question = question
    this.#ask = ask
    this.#list = new FileList(question.mayChooseSeveral, {
      chosen: entries => this.#choose(entries),
      opened: entry => this.#open(entry),
      left: () => this.#goUp(),
    })
  }

  async open(): Promise<void> {
    const { kind, buttonLabel, filters, showsHidden, defaultPath, latestFolder } = this.#question
    this.#up.append(icon('up'))
    this.#up.title = 'Up'
    this.#accept.textContent = buttonLabel
    this.#hidden.checked = showsHidden
    this.#filter.append(...filters.map(({ name }) => element('option', { textContent: name })))
    document.addEventListener('keydown', event => {
      // While askBriefly has its own dialog open, Escape belongs to that one and must not cancel
      // the whole choice.
      if (event.key === 'Escape' && !document.querySelector('dialog[open]')) this.#cancel()
    })
    document.body.replaceChildren(this.#form())
    // Isn't waited for, since a drive may not answer.
    void this.#showPlaces()
    const start = await this.#ask('start', defaultPath, latestFolder)
    await this.#go(start.folder, start.name)
    // This runs even if the folder couldn't be read, because #explained inside #go shows the error
    // and doesn't pass it on.
    if (kind === 'save') this.#offer(start.name)
    else this.#list.element.focus()
  }

  #form(): HTMLFormElement {
    const { kind, message, nameLabel, filters } = this.#question
    const form = element(
      'form',
      { className: 'file-chooser' },
      message !== '' && element('p', { textContent: message }),
      element(
        'header',
        {},
        this.#up,
        this.#path,
        kind !== 'file' && button('New folder', () => this.#makeFolder()),
      ),
      element('div', { className: 'folder' }, this.#places, this.#list.element),
      kind === 'save' && element('label', {}, nameLabel, this.#name),
      this.#failure,
      element(
        'footer',
        {},
        element('label', { className: 'hidden-files' }, this.#hidden, 'Hidden files'),
        kind !== 'folder' && filters.length > 0 && this.#filter,
        button('Cancel', () => this.#cancel()),
        this.#accept,
      ),
    )
    form.addEventListener('submit', event => {
      event.preventDefault()
      void this.#finish()
    })
    return form
  }

  async #showPlaces(): Promise<void> {
    const places = await this.#ask('places')
    this.#places.append(...places.map(({ name, path }) => button(name, () => this.#go(path), 'place')))
  }

  #cancel = () => this.#ask('answer', null)

  /** Goes to a typed path. If it is a file, that is the answer. */
  async #follow(typed: string): Promise<void> {
    const { kind } = this.#question
    const { folder, name, exists } = await this.#ask('locate', typed, this.#folder.path)
    if (kind === 'file' && name && exists) return this.#ask('answer', { folder, names: [name] })
    // The handler of the path field runs this inside #explained, so the message appears in the
    // form.
    if (kind !== 'save' && name && !exists) throw new Error(`“${name}” isn’t there.`)
    await this.#go(folder, name)
    if (kind === 'save' && name) this.#offer(name)
    else this.#list.element.focus()
  }

  async #go(folder: string, chosen = ''): Promise<void> {
    // If two calls get the numbers 1 and 2 and the reply to 1 comes last, #asked is 2 by then and
    // that reply is dropped. When reading fails, #folder keeps its old value.
    const mine = ++this.#asked
    await this.#explained(async () => {
      // The current path goes along, since `folder` can be a bare name, as from #open and
      // #makeFolder.
      const read = await this.#ask('read', folder, this.#folder.path)
      // If another folder was opened while a slow drive answered, this one is ignored.
      if (mine !== this.#asked) return
      this.#folder = read
      this.#show(chosen)
    })
  }

  #goUp(): void {
    const { path, parent } = this.#folder
    // The name of the folder that is left is handed on as the chosen one: going up from /data/docs
    // passes "docs". Both kinds of slashes are split, whatever the system.
    if (parent !== null) void this.#go(parent, path.split(/[\\/]/).at(-1))
  }

  #show(chosen = ''): void {
    const { path, parent, entries } = this.#folder
    // This also discards a path that was typed but not followed.
    this.#path.value = path
    this.#up.disabled = parent === null
    const shown = entries.filter(entry => this.#isShown(entry))
    this.#list.show(
      shown,
      chosen,
      this.#question.kind === 'folder' ? 'No folders in here.' : 'Nothing to show in here.',
    )
    this.#update()
  }

  #isShown({ name, isFolder }: Entry): boolean {
    if (name.startsWith('.') && !this.#hidden.checked) return false
    // Folders ignore the filter, as otherwise nobody could walk through them to a file that fits.
    return isFolder || (this.#question.kind !== 'folder' && this.#fits(name))
  }

  #extensions = (): readonly string[] =>
    this.#question.filters[this.#filter.selectedIndex]?.extensions ?? ['*']

  #fits = (name: string): boolean =>
    this.#extensions().some(
      extension => extension === '*' || name.toLowerCase().endsWith(`.${extension.toLowerCase()}`),
    )

  #choose(entries: readonly Entry[]): void {
    const [first] = entries
    if (this.#question.kind === 'save' && first && !first.isFolder) this.#name.value = first.name
    this.#update()
  }

  #open(entry: Entry): void {
    if (entry.isFolder) void this.#go(entry.name)
    else void this.#finish()
  }

  #update(): void {
    const { kind } = this.#question
    // Saving needs a name and opening a file needs a selection. A folder can always be accepted,
    // since the current one will do.
    this.#accept.disabled =
      kind === 'save' ? this.#name.value.trim() === '' : kind === 'file' && this.#list.chosen().length === 0
  }

  async #finish(): Promise<void> {
    const { kind } = this.#question
    const chosen = this.#list.chosen()
    // Entries of the wrong type are dropped. For a folder question with nothing chosen, `names` is
    // empty and the answer consists of the current path.
    const files = chosen.filter(({ isFolder }) => isFolder === (kind === 'folder')).map(({ name }) => name)
    if (kind === 'save') await this.#explained(() => this.#save())
    else if (kind === 'file' && files.length === 0) {
      // With nothing but folders chosen, accepting goes into the first of them and sends no
      // answer.
      if (chosen[0]) this.#open(chosen[0])
    } else await this.#ask('answer', { folder: this.#folder.path, names: files })
  }

  async #save(): Promise<void> {
    const typed = this.#name.value.trim()
    const { path } = this.#folder
    let spot = await this.#ask('locate', typed, path)
    // With a filter for "txt", "notes" becomes "notes.txt". It is located again because `exists`
    // has to be about the final name.
    if (spot.name && !this.#fits(typed))
      spot = await this.#ask('locate', `${typed}.${this.#extensions()[0]}`, path)
    // A result without a name is treated as a folder to go to, not as a place to save.
    if (!spot.name) return this.#go(spot.folder)
    // The entries aren't needed. If the other folder can't be read, the rejection ends the save
    // here, before anything is asked or answered.
    if (spot.folder !== path) await this.#ask('read', spot.folder, path)
    const replaces = `“${spot.name}” is there already. Replacing it deletes what it holds now.`
    if (spot.exists && (await askBriefly(replaces, 'Replace')) === null) return
    await this.#ask('answer', { folder: spot.folder, names: [spot.name] })
  }

  async #makeFolder(): Promise<void> {
    const name = await askBriefly('Name of the new folder', 'Create', 'New folder')
    if (!name) return
    await this.#explained(async () => {
      await this.#ask('makeFolder', this.#folder.path, name)
      // Goes into the new folder by its bare name, relative to the one that is shown.
      await this.#go(name)
    })
  }

  /** Puts a name into the field, and selects it without its extension, which is seldom changed. */
  #offer(name: string): void {
    this.#name.value = name
    this.#name.focus()
    const dot = name.lastIndexOf('.')
    // For "report.pdf" this selects "report". A dot at the very start, as in ".profile", begins no
    // extension, so the whole name is selected.
    this.#name.setSelectionRange(0, dot > 0 ? dot : name.length)
    // Setting a value from code fires no input event, so the accept button has to be updated by
    // hand.
    this.#update()
  }

  async #explained(work: () => Promise<void>): Promise<void> {
    // An old message goes away as soon as something new is tried. The error isn't thrown again, so
    // callers continue as after a success.
    this.#failure.textContent = ''
    try {
      await work()
    } catch (error) {
      this.#failure.textContent = (error as Error).message
    }
  }
}
