import type {
  AccessLevel,
  AppLibraryEntry,
  AppPermission,
  ListedCredential,
  ManualAppEntry,
  WebAccessLevel,
  WebPlatformPermission,
} from '../../../../contract/index.ts'

type Apps = readonly AppPermission[]
type Platforms = readonly WebPlatformPermission[]

const cautious = { requiresApproval: true, allowedActions: [] } as const

export const libraryPermission = (app: AppLibraryEntry, accessLevel: AccessLevel): AppPermission => ({
  appId: app.id,
  appName: app.name,
  bundleId: app.bundleId,
  appCategory: app.category,
  accessLevel,
  ...cautious,
})

const belongsTo = (app: AppLibraryEntry) => (entry: AppPermission) =>
  entry.appId === app.id || entry.bundleId === app.bundleId

export const permissionFor = (app: AppLibraryEntry, entries: Apps) => entries.find(belongsTo(app))

/**
 * The applications that the user has added by hand. As long as the library isn't loaded, they are recognised by their
 * category.
 */
export const outsideLibrary = (entries: Apps, library: readonly AppLibraryEntry[]) =>
  entries.filter(entry =>
    library.length > 0 ? !library.some(app => belongsTo(app)(entry)) : entry.appCategory === 'custom',
  )

/** Changes an agent's permission for an application, or adds one. */
export function permit(
  entries: Apps,
  app: AppLibraryEntry,
  change: Partial<Pick<AppPermission, 'accessLevel' | 'requiresApproval'>>,
): Apps {
  const mine = permissionFor(app, entries)
  if (!mine) return [...entries, { ...libraryPermission(app, 'none'), ...change }]
  return entries.map(entry => (entry === mine ? { ...entry, ...change } : entry))
}

/** Notes where an application really is. It may lie elsewhere than the library says, or have another identifier. */
export const permitLocated = (entries: Apps, app: AppLibraryEntry, bundleId: string): Apps => [
  ...entries.filter(entry => entry.appId !== app.id),
  { ...libraryPermission(app, 'read'), bundleId: bundleId || app.bundleId },
]

export const permitRegistered = (entries: Apps, { name, bundleId }: ManualAppEntry): Apps => [
  ...entries,
  {
    appId: bundleId,
    appName: name,
    bundleId,
    appCategory: 'custom',
    accessLevel: 'partial',
    ...cautious,
  },
]

/** Changes an agent's permission for a connection. Without access, there is no permission at all. */
export function permitConnection(
  entries: Platforms,
  { id, platformId, platformName, platformIcon, category }: ListedCredential,
  accessLevel: WebAccessLevel | 'none',
): Platforms {
  if (accessLevel === 'none') return entries.filter(entry => entry.credentialId !== id)
  if (entries.some(entry => entry.credentialId === id)) {
    return entries.map(entry => (entry.credentialId === id ? { ...entry, accessLevel } : entry))
  }
  const copied = { credentialId: id, platformId, platformName, platformIcon, category }
  return [...entries, { ...copied, accessLevel, ...cautious }]
}
