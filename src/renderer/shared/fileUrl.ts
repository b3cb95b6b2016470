/** The address under which a page gets a file of the workspace. A drive letter loses its colon. */
export function toTavikFileUrl(path: string): string {
  const steps = path.replace(/^([a-z]):/i, '$1').split(/[\\/]/)
  return `tavik-file://${steps.filter(Boolean).map(encodeURIComponent).join('/')}`
}
