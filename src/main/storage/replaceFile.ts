import { renameSync, rmSync, writeFileSync } from 'node:fs'

/**
 * A crash leaves the file's earlier content or the new one, never half of it. `check` runs last before the change and
 * prevents it by failing. Only the user may read the file: keys are kept this way, too.
 */
export function replaceFile(path: string, content: string | Uint8Array, check?: () => void): void {
  const draft = `${path}.new`
  try {
    writeFileSync(draft, content, { mode: 0o600, flush: true })
    check?.()
    renameSync(draft, path)
  } finally {
    rmSync(draft, { force: true })
  }
}
