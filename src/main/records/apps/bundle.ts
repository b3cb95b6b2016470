/*
 * Reads an application's name from its folder and its identifier from its property list. The
 * system's tool is asked first, and a pattern over the file's text is the fallback, so a failure
 * ends in an empty identifier and not in an error.
 */
import { execFile } from 'node:child_process'
import { readFile } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { promisify } from 'node:util'

const run = promisify(execFile)
const TIME_LIMIT_MS = 3000
const IN_TEXT = /<key>CFBundleIdentifier<\/key>\s*<string>([^<]*)<\/string>/

export interface Bundle {
  readonly name: string
  /** Empty when the bundle has none that can be read. */
  readonly bundleId: string
  readonly path: string
}

export const readBundle = async (path: string): Promise<Bundle> => ({
  name: basename(path, '.app'),
  bundleId: await readBundleId(path),
  path,
})

async function readBundleId(appPath: string): Promise<string> {
  const file = join(appPath, 'Contents', 'Info.plist')
  // A binary list decodes to garbled text without failing, so null means only that the file
  // couldn't be read.
  const content = await readFile(file, 'utf8').catch(() => null)
  if (content === null) return ''
  return (await extractBundleId(file)) || (IN_TEXT.exec(content)?.[1]?.trim() ?? '')
}

/** The system's own tool also reads the binary form of property lists. */
async function extractBundleId(file: string): Promise<string> {
  const args = ['-extract', 'CFBundleIdentifier', 'raw', '-o', '-', file]
  try {
    const { stdout } = await run('plutil', args, { timeout: TIME_LIMIT_MS })
    // The tool can report an error in its normal output, which must not pass for an identifier.
    return stdout.includes('error:') ? '' : stdout.trim()
  } catch {
    return ''
  }
}
