/** What a dialog's page is asked to show. */
export type Question = MessageQuestion | FileQuestion

export interface MessageQuestion {
  readonly kind: 'message'
  readonly title: string
  readonly type: 'none' | 'info' | 'error' | 'question' | 'warning'
  readonly message: string
  readonly detail: string
  readonly buttons: readonly string[]
  /** The button that is ready to be pressed, if any, and the one that Escape stands for. */
  readonly defaultId: number | undefined
  readonly cancelId: number
  readonly checkboxLabel: string
  readonly checkboxChecked: boolean
}

export interface FileQuestion {
  readonly kind: 'file' | 'folder' | 'save'
  readonly title: string
  readonly message: string
  readonly nameLabel: string
  readonly buttonLabel: string
  readonly filters: readonly { readonly name: string; readonly extensions: readonly string[] }[]
  readonly mayChooseSeveral: boolean
  readonly showsHidden: boolean
  /** Where it begins: what the application asks for, and from where that is meant. */
  readonly defaultPath: string
  readonly latestFolder: string
}

export interface Place {
  readonly name: string
  readonly path: string
}

/** A place on the disk as a person names it: a folder, and a name in it that may not exist yet. */
export interface Spot {
  readonly folder: string
  readonly name: string
  readonly exists: boolean
}

export interface Folder {
  readonly path: string
  /** Null for the uppermost. */
  readonly parent: string | null
  readonly entries: readonly Entry[]
}

export interface Entry {
  readonly name: string
  readonly isFolder: boolean
  readonly bytes: number
  readonly changed: number
}

/** What a dialog's page asks of the main process. A refusal is a sentence for the person. */
export interface DialogRequests {
  question(): Question
  /** The window becomes so high as its content needs, which has this room so far. */
  fit(height: number, room: { readonly width: number; readonly height: number }): void
  places(): Promise<readonly Place[]>
  /** Where to begin, and the name that is chosen there or offered. */
  start(defaultPath: string, latestFolder: string): Promise<Spot>
  /** Both from the folder where the person is. */
  read(path: string, from: string): Promise<Folder>
  locate(typed: string, from: string): Promise<Spot>
  makeFolder(folder: string, name: string): Promise<void>
  answer(value: unknown): void
}

export interface MessageAnswer {
  readonly response: number
  readonly checkboxChecked: boolean
}

/** The names that were chosen in a folder; none stands for the folder itself. */
export interface FileAnswer {
  readonly folder: string
  readonly names: readonly string[]
}
