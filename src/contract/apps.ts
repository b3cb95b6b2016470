/**
 * Describes desktop applications as known library entries, as installed ones and as ones added by
 * hand, with the requests that return them. A scan links an installed application to its library
 * entry where there is one. Capabilities are listed separately for each degree of access.
 */
interface AppCapabilities {
  readonly read: readonly string[]
  readonly partial: readonly string[]
  readonly full: readonly string[]
}

/** A desktop application that the system knows how to work with. */
export interface AppLibraryEntry {
  readonly id: string
  readonly name: string
  readonly category: 'browser' | 'design' | 'coding' | 'productivity' | 'terminal' | 'communication'
  readonly bundleId: string
  readonly icon: string
  readonly description: string
  readonly capabilities: AppCapabilities
}

export interface InstalledApp {
  readonly name: string
  readonly bundleId: string
  readonly path: string
  /**
   * Null if the library has no entry for this application, so check it before reading
   * capabilities.
   */
  readonly libraryMatch: AppLibraryEntry | null
}

/** An application that the user has added by hand. */
export interface ManualAppEntry {
  readonly name: string
  readonly bundleId: string
  readonly path: string
  readonly icon: string
  /**
   * No library entry can have this category, so it tells the two kinds apart, as `isCustom` does.
   */
  readonly category: 'custom'
  readonly description: string
  readonly capabilities: AppCapabilities
  readonly isCustom: true
}

export interface LocatedApp {
  readonly appName: string
  readonly bundleId: string
  readonly path: string
}

/**
 * `apps:registerManual` can return an entry, an object with `error`, or null. Test for null first,
 * because `'error' in null` throws.
 */
export interface AppsRequests {
  'apps:scan': () => InstalledApp[]
  'apps:library': () => AppLibraryEntry[]
  'apps:registerManual': () => ManualAppEntry | { error: string } | null
  'apps:locate': (expectedBundleId?: string) => LocatedApp | null
}
