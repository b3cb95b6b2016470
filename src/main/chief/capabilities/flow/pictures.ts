import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { app, type BrowserWindow } from 'electron'

const fileName = (text: string) => text.replace(/[^\w.-]/g, '_')

/** The folder for the pictures of a run. They are never removed. */
export const captureDirFor = (capabilityId: string): string =>
  join(userData(), 'chief-flow-runs', `${Date.now()}-${fileName(capabilityId)}`)

/** Creates a folder that only this user can open, since the pictures show what is on their screen. */
export const makeCaptureDir = (folder: string) => mkdir(folder, { recursive: true, mode: 0o700 })

function userData(): string {
  try {
    return app.getPath('userData')
  } catch {
    return process.cwd()
  }
}

/** Writes what a window shows now, numbered by how many there are already, and answers the file's path. */
export async function takeWindowPicture(
  window: BrowserWindow,
  label: string,
  run: { readonly folder: string; taken: number },
): Promise<string> {
  const image = await window.webContents.capturePage()
  const number = String(run.taken++).padStart(2, '0')
  const file = join(run.folder, `${number}-${fileName(label).slice(0, 60)}.png`)
  await writeFile(file, image.toPNG(), { mode: 0o600 })
  return file
}
