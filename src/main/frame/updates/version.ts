/** Whether a version is newer. Only the three main numbers count. */
export function isNewerVersion(current: string, candidate: string): boolean {
  const [running, offered] = [levels(current), levels(candidate)]
  const change = offered.map((level, index) => level - (running[index] ?? 0)).find(difference => difference)
  return change !== undefined && change > 0
}

/** The numbers of a version: major, minor and patch. */
function levels(version: string): number[] {
  const [numbers = ''] = version.trim().replace(/^v/i, '').split(/[-+]/)
  const parts = numbers.split('.')
  return [0, 1, 2].map(index => Number.parseInt(parts[index] ?? '', 10) || 0)
}
