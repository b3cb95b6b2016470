const PLATFORM_NAMES: Readonly<Record<string, string>> = {
  darwin: 'macOS',
  win32: 'Windows',
  linux: 'Linux',
}

export const platformName = (id: string = process.platform): string => PLATFORM_NAMES[id] ?? id

/** Whether something works on this system. Without a list it works on all. */
export const isSupportedHere = (
  platforms: readonly string[] | undefined,
  current: string = process.platform,
): boolean => !platforms?.length || platforms.includes(current)

export const unsupportedMessage = (
  what: string,
  platforms: readonly string[],
  current: string = process.platform,
): string =>
  `${what} is not available on ${platformName(current)} yet — it currently works on ${platforms.map(platformName).join(' and ')}. Nothing was attempted.`

/** Why a feature is missing on this system; null on macOS, which has it. */
export const macOnlyGuard = (what: string, current: string = process.platform): string | null =>
  current === 'darwin' ? null : unsupportedMessage(what, ['darwin'], current)
