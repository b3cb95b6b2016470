/** Wording that depends on the operating system. */

export function currentPlatform(): string {
  if (typeof window === 'undefined') return 'darwin'
  // Typed as always there, but a page may be opened without its bridge.
  const bridge = window.tavik as typeof window.tavik | undefined
  return bridge?.platform || 'darwin'
}

export const isWindows = (platform = currentPlatform()) => platform === 'win32'

export const isMac = (platform = currentPlatform()) => platform === 'darwin'

const DEVICES: Readonly<Record<string, string>> = { win32: 'this PC', darwin: 'this Mac' }
export const thisDeviceLabel = (platform = currentPlatform()) => DEVICES[platform] ?? 'this computer'

/** What its switch says where agents can't use other applications; null where they can. */
export const whyNoComputerUse = (platform = currentPlatform()) =>
  platform === 'linux'
    ? 'On Linux, agents can’t see or use other applications, so this switch changes nothing. That needs macOS or Windows.'
    : null

const FILE_MANAGERS: Readonly<Record<string, string>> = { win32: 'File Explorer', darwin: 'Finder' }
export const fileManagerName = (platform = currentPlatform()) => FILE_MANAGERS[platform] ?? 'file manager'

export const fileManagerLabel = (platform = currentPlatform()) => fileManagerName(platform).toUpperCase()

export const openInFileManagerLabel = (platform = currentPlatform()) =>
  `OPEN IN ${fileManagerLabel(platform)}`

export const biometricMechanismLabel = (platform = currentPlatform()) =>
  isWindows(platform) ? 'Windows Hello' : 'Touch ID'

export const notApplicableOnWindowsCopy = (what: string) =>
  `Not applicable on Windows — ${what} is a macOS-only check.`

/** The separator that a path is written with, whatever the platform. */
export const pathSeparator = (path: string) => (path.includes('\\') ? '\\' : '/')

/** A folder in the user's own one. */
export const inHome = (path: string, platform = currentPlatform()) =>
  isWindows(platform) ? `%USERPROFILE%\\${path.replaceAll('/', '\\')}\\` : `~/${path}/`

export function workspaceLocationLabel(activeRoot?: string | null, platform = currentPlatform()): string {
  if (activeRoot) return activeRoot + pathSeparator(activeRoot)
  return isWindows(platform) ? 'DuvevOV\\' : '~/DuvevOV/'
}

export function workspaceArtifactsPathLabel(
  activeRoot: string | null | undefined,
  scopedToProject: boolean,
  platform = currentPlatform(),
): string {
  if (scopedToProject) return 'workspace/artifacts/ (scoped to active project)'
  if (activeRoot) return [activeRoot, 'workspace', 'artifacts', ''].join(pathSeparator(activeRoot))
  return isWindows(platform) ? 'workspace\\artifacts\\' : '~/DuvevOV/workspace/artifacts/'
}
