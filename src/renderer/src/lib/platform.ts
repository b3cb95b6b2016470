/** Wording that depends on the operating system. */

export function currentPlatform(): string {
  if (typeof window === 'undefined') return 'darwin'
  // The type says that the bridge is always there, but a page may be opened without one.
  const bridge = window.tavik as typeof window.tavik | undefined
  return bridge?.platform || 'darwin'
}

export const isWindows = (platform = currentPlatform()) => platform === 'win32'

export const isMac = (platform = currentPlatform()) => platform === 'darwin'

const DEVICES: Readonly<Record<string, string>> = { win32: 'this PC', darwin: 'this Mac' }
export const thisDeviceLabel = (platform = currentPlatform()) => DEVICES[platform] ?? 'this computer'

/** Why computer use doesn't work on this system; null if it does. It is shown beside the switch. */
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

/** The separator in a path. It is read from the path itself, which may come from another system. */
export const pathSeparator = (path: string) => (path.includes('\\') ? '\\' : '/')

/** The path of a folder in the user's home folder, as this system writes it. */
export const inHome = (path: string, platform = currentPlatform()) =>
  isWindows(platform) ? `%USERPROFILE%\\${path.replaceAll('/', '\\')}\\` : `~/${path}/`

const PICTURES: Readonly<Record<string, string>> = {
  win32: '%APPDATA%\\DuvevOV\\chief-flow-runs\\',
  darwin: '~/Library/Application Support/DuvevOV/chief-flow-runs/',
}
/** Where pictures of the main window are kept from each time that Kaelo has done something there. */
export const picturesOfWork = (platform = currentPlatform()) =>
  PICTURES[platform] ?? '~/.config/DuvevOV/chief-flow-runs/'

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
