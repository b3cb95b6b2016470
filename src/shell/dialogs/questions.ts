/** A question that a dialog's page shows. */
export type Question = MessageQuestion | FileQuestion

export interface MessageQuestion {
  readonly kind: 'message'
  readonly title: string
  readonly type: 'none' | 'info' | 'error' | 'question' | 'warning'
  readonly message: string
  readonly detail: string
  readonly buttons: readonly string[]
  /** The button that Enter presses, if there is one, and the one that Escape presses. */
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
  /**
   * The place where the dialog begins, as the application asks for it, and the folder from which a relative path
   * counts.
   */
  readonly defaultPath: string
  readonly latestFolder: string
}

export interface Place {
  readonly name: string
  readonly path: string
}

/** A place on the disk: a folder, and a name in it that may not exist yet. */
export interface Spot {
  readonly folder: string
  readonly name: string
  readonly exists: boolean
}

export interface Folder {
  readonly path: string
  /** Null if there is no folder above it. */
  readonly parent: string | null
  readonly entries: readonly Entry[]
}

export interface Entry {
  readonly name: string
  readonly isFolder: boolean
  readonly bytes: number
  readonly changed: number
}

/** The requests of a dialog's page to the main process. If one is refused, the error is a sentence for the person. */
export interface DialogRequests {
  question(): Question
  /** Fits the window to the height of its content. `room` is the size that the content has now. */
  fit(height: number, room: { readonly width: number; readonly height: number }): void
  places(): Promise<readonly Place[]>
  /** The folder where the dialog begins, and the name that is selected or suggested there. */
  start(defaultPath: string, latestFolder: string): Promise<Spot>
  /** In both requests, relative paths count from `from`. */
  read(path: string, from: string): Promise<Folder>
  locate(typed: string, from: string): Promise<Spot>
  makeFolder(folder: string, name: string): Promise<void>
  answer(value: unknown): void
}

export interface MessageAnswer {
  readonly response: number
  readonly checkboxChecked: boolean
}

/** The names that were chosen in a folder. If there are none, the folder itself was chosen. */
export interface FileAnswer {
  readonly folder: string
  readonly names: readonly string[]
}
