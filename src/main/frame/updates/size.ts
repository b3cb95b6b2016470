/**
 * Turns a byte count into a rounded label. Zero or a missing size counts as unknown.
 */
const BYTES_PER_MB = 1_048_576

export function formatUpdateSize(bytes: number | null | undefined): string {
  if (!bytes || bytes < 0 || !Number.isFinite(bytes)) return 'unknown size'
  const mb = bytes / BYTES_PER_MB
  return mb >= 1024 ? `${(mb / 1024).toFixed(1)} GB` : `${Math.round(mb)} MB`
}
