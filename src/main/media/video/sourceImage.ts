import { readFileSync, statSync } from 'node:fs'
import { ARTIFACTS_DIR } from '../../artifacts/index.ts'
import { ExplainedError } from '../../errors/index.ts'
import { realPathInside } from '../../storage/index.ts'

/** A picture as Google takes it. Only artifacts leave this computer that way, whatever path a page names. */
export function readSourceImage(path: string): { mimeType: string; data: string } {
  const file = realPathInside(ARTIFACTS_DIR, path)
  if (!file || !statSync(file).isFile()) throw new ExplainedError(`Image not found: ${path}`)
  const mimeType = /\.jpe?g$/i.test(path) ? 'image/jpeg' : 'image/png'
  return { mimeType, data: readFileSync(file, 'base64') }
}
