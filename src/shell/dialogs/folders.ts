import { readFileSync } from 'node:fs'
import { mkdir, readdir, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { basename, dirname, join, resolve } from 'node:path'
import { platform } from '../host.ts'
import { getPath } from '../paths.ts'
import type { Entry, Folder, Place, Spot } from './questions.ts'

/** The content of a folder, for a file dialog. */
export async function readFolder(name: string, from: string): Promise<Folder> {
  const path = resolve(from, name)
  const names = await explained(readdir(path), `“${path}” can’t be opened`)
  const entries = await Promise.all(names.map(name => readEntry(path, name)))
  const parent = dirname(path)
  return { path, parent: parent === path ? null : parent, entries: entries.filter(entry => entry !== null) }
}

/** An entry of a folder. Null if it has vanished meanwhile, or is a link that leads nowhere. */
function readEntry(folder: string, name: string): Promise<Entry | null> {
  return stat(join(folder, name)).then(
    found => ({ name, isFolder: found.isDirectory(), bytes: found.size, changed: found.mtimeMs }),
    () => null,
  )
}

/** The place that a typed path means. It begins at the present folder, or at the home folder if it starts with "~". */
export async function locate(typed: string, from: string): Promise<Spot> {
  const path = resolve(from, typed.replace(/^~(?=$|[\\/])/, homedir()))
  const found = await stat(path).catch(() => null)
  if (found?.isDirectory()) return { folder: path, name: '', exists: true }
  return { folder: dirname(path), name: basename(path), exists: found !== null }
}

/** The place where a dialog begins. If its folder no longer exists, the nearest one above it. */
export async function startingSpot(defaultPath: string, latest: string): Promise<Spot> {
  const spot = await locate(defaultPath, latest)
  let { folder } = spot
  while (!(await isFolder(folder)) && dirname(folder) !== folder) folder = dirname(folder)
  return { ...spot, folder }
}

const isFolder = (path: string) =>
  stat(path).then(
    found => found.isDirectory(),
    () => false,
  )

export async function makeFolder(folder: string, name: string): Promise<void> {
  if (basename(name) !== name) throw new Error('The name of a folder can’t hold a slash.')
  await explained(mkdir(join(folder, name)), `“${name}” can’t be created here`)
}

const reasons: Readonly<Record<string, string>> = {
  EACCES: 'you have no right to',
  EPERM: 'you have no right to',
  EROFS: 'nothing can be written there',
  EEXIST: 'there is something of this name',
  ENOENT: 'it isn’t there',
  ENOTDIR: 'it is no folder',
  ENOSPC: 'the disk is full',
  ENAMETOOLONG: 'the name is too long',
}

async function explained<T>(work: Promise<T>, what: string): Promise<T> {
  try {
    return await work
  } catch (error) {
    const { code = '', message } = error as NodeJS.ErrnoException
    throw new Error(`${what}: ${reasons[code] ?? message}.`)
  }
}

/** The folders that people look for first, and the drives. */
export async function places(): Promise<Place[]> {
  const own: Place[] = [
    { name: 'Home', path: homedir() },
    { name: 'Desktop', path: getPath('desktop') },
    { name: 'Documents', path: getPath('documents') },
    { name: 'Downloads', path: getPath('downloads') },
  ]
  const present = await Promise.all(
    [...own, ...(await drives())].map(async place => [place, await isFolder(place.path)]),
  )
  return present.filter(([, isThere]) => isThere).map(([place]) => place as Place)
}

async function drives(): Promise<Place[]> {
  if (platform === 'win32') {
    const letters = Array.from({ length: 26 }, (_, index) => String.fromCharCode(65 + index))
    return letters.map(letter => ({ name: `${letter}:`, path: `${letter}:\\` }))
  }
  const mounted = platform === 'darwin' ? await volumes() : mounts()
  return [{ name: 'Computer', path: '/' }, ...mounted.map(path => ({ name: basename(path), path }))]
}

const volumes = () =>
  readdir('/Volumes').then(
    names => names.map(name => join('/Volumes', name)),
    () => [],
  )

/**
 * The drives and sticks that are connected. Desktops mount them below these folders, and the system's list writes
 * blanks as numbers.
 */
function mounts(): string[] {
  const lines = readFileSync('/proc/self/mounts', 'utf8').split('\n')
  return lines
    .map(line =>
      (line.split(' ')[1] ?? '').replace(/\\(\d{3})/g, (_, code) =>
        String.fromCharCode(Number.parseInt(code, 8)),
      ),
    )
    .filter(path => /^\/(?:media|run\/media|mnt)\//.test(path))
}
