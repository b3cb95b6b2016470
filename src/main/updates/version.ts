/** Pre-release and build parts don't count. */
export function isNewerVersion(current: string, candidate: string): boolean {
  const [running, offered] = [levels(current), levels(candidate)]
  const change = offered.map((level, index) => level - (running[index] ?? 0)).find(difference => difference)
  return change !== undefined && change > 0
}

/** Major, minor and patch. */
function levels(version: string): number[] {
  const [numbers = ''] = version.trim().replace(/^v/i, '').split(/[-+]/)
  const parts = numbers.split('.')
  return [0, 1, 2].map(index => Number.parseInt(parts[index] ?? '', 10) || 0)
}
