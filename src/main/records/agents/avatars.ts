import { copyFile, readFile } from 'node:fs/promises'
import { extname, join } from 'node:path'
import { dialog } from 'electron'
import { realPathInside, WORKSPACE_PATH } from '../../frame/storage/index.ts'

const AVATARS_DIR = join(WORKSPACE_PATH, 'agents', 'avatars')
const SCHEME = 'file://'

/** Image types that aren't called as their extension is. */
const TYPES: Readonly<Record<string, string>> = { jpg: 'jpeg', svg: 'svg+xml' }

/** Lets the user choose a picture and answers the address of a copy that stays with the workspace. */
export async function pickAvatar(): Promise<string | null> {
  const { canceled, filePaths } = await dialog.showOpenDialog({
    title: 'Choose Agent Avatar',
    properties: ['openFile'],
    filters: [{ name: 'Images', extensions: ['jpg', 'jpeg', 'png', 'gif', 'webp', 'svg'] }],
  })
  const [picture] = filePaths
  if (canceled || !picture) return null
  const copy = join(AVATARS_DIR, `avatar-${Date.now()}${extname(picture)}`)
  await copyFile(picture, copy)
  return SCHEME + copy
}

/** The picture as a data address; null for anything that isn't an avatar. */
export async function readAvatar(address: string): Promise<string | null> {
  if (!address.startsWith(SCHEME)) return null
  const path = realPathInside(AVATARS_DIR, address.slice(SCHEME.length))
  if (!path) return null
  const extension = extname(path).slice(1).toLowerCase()
  const bytes = await readFile(path)
  return `data:image/${TYPES[extension] ?? extension};base64,${bytes.toString('base64')}`
}
