interface ReadAddress {
  /** The address as it was asked for. */
  readonly url: string
  /** Where the content came from, if that is another address. */
  readonly finalUrl?: string
  readonly title?: string
}

export interface PageLink {
  readonly label: string
  readonly url: string
}

/** One public page, or why it couldn't be read. */
export type SourceRead =
  | (ReadAddress & {
      readonly ok: true
      readonly text: string
      readonly links?: readonly PageLink[]
      readonly rendered?: boolean
    })
  | (ReadAddress & { readonly ok: false; readonly error: string })

export interface BrowserOpenResult {
  readonly opened: readonly string[]
  readonly refused: readonly { readonly url: string; readonly reason: string }[]
  /** The default browser's name, if it is known. */
  readonly browser?: string
}

export interface BrowserInfo {
  readonly name: string
  readonly family: 'chromium' | 'webkit'
}

export interface PageIdentity {
  readonly browser: string
  readonly url: string
  readonly title: string
}

type Failure = { readonly ok: false; readonly error: string }

export type PagePeek = (PageIdentity & { readonly ok: true }) | Failure
export type PageRead = (PageIdentity & { readonly ok: true; readonly text: string }) | Failure

export interface PageElement {
  readonly ref: number
  readonly role: string
  /** No other of this role has it. */
  readonly name: string
  /** When it was listed, and which words stood on the page then, as one number. */
  readonly at: number
  readonly words: number
}

export interface PageElements extends PageIdentity {
  readonly elements: readonly PageElement[]
}

export type PageSnapshot = (PageElements & { readonly ok: true }) | Failure

export type PageActionResult =
  | {
      readonly ok: true
      readonly performed: string
      /** What stands in the field, where the page has made something else of what was typed. */
      readonly holds?: string | undefined
    }
  | (Failure & {
      /** Set if the page hasn't answered, so that nobody knows whether it was done. */
      readonly mayBeDone?: true
    })

export type TabEvaluation =
  | { readonly ok: true; readonly value: string }
  | {
      readonly ok: false
      readonly error: string
      readonly noMatch?: true
      readonly multiMatch?: true
    }
