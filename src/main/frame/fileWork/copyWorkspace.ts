import { copyFileSync, existsSync, mkdirSync, readFileSync, renameSync, rmSync, statSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { ExplainedError, forUser, messageOf } from '../errors/index.ts'
import { patiently } from '../storage/patiently.ts'
import { isInside } from '../storage/realPathInside.ts'
import { replaceFile } from '../storage/replaceFile.ts'
import { copyDatabase } from '../storage/sqlite.ts'
import { clip } from '../text/index.ts'
import { counter, type Report } from './progress.ts'
import { ARRIVAL, COPIED, DATABASE_FILE, LEFT, listFiles, OWN_TO_PLACE, type TreeFile } from './tree.ts'

type Copied = Readonly<Record<string, string>>

interface CopyOrder {
  readonly from: string
  readonly to: string
}

/**
 * Copies a workspace that may be in use or, where there is a copy already, what has changed since. A file that changes
 * meanwhile is copied by the next call.
 */
export async function copyWorkspace({ from, to }: CopyOrder, report: Report): Promise<void> {
  report({ phase: 'copy', current: 0, total: 0, message: 'Scanning workspace files…' })
  const copied = readCopied(to)
  const files = listFiles(from, OWN_TO_PLACE)
  const present = new Set(files.map(({ path }) => path))
  // Its drive can go at any time, and leave an empty folder.
  if (copied[DATABASE_FILE] && !existsSync(join(from, DATABASE_FILE))) {
    throw new ExplainedError(`The workspace isn’t in ${from} any more.`)
  }
  for (const path of Object.keys(copied)) {
    if (!present.has(path)) patiently(() => rmSync(join(to, path), { force: true }))
  }

  const changed = files.filter(file => file.path === DATABASE_FILE || copied[file.path] !== stateOf(file))
  await copyFiles(changed, { from, to }, report)
  compareSizes(changed, { from, to }, report)
  const now: Copied = Object.fromEntries(files.map(file => [file.path, stateOf(file)]))
  replaceFile(join(to, ARRIVAL, COPIED), JSON.stringify(now))
}

/** What the application and file managers write into a folder by themselves. */
const BY_ITSELF = /^workspace\/(duvevov\.db$|logs\/)|(^|\/)(\._[^/]*|\.DS_Store|Thumbs\.db)$/

/** Fails if others have put something into a workspace's folder since it was left. Behind a link, that outlives the folder. */
export function expectNothingSaved({ from, to }: CopyOrder): void {
  const copied = readCopied(to)
  // Copies by earlier versions have no list.
  const isListed = Object.keys(copied).length > 0
  const { mtimeMs: leftAt } = statSync(join(from, ARRIVAL, LEFT))
  // Some drives tell other times in summer.
  const isKnown = ({ path, size, mtimeMs }: TreeFile) =>
    copied[path] === stateOf({ size, mtimeMs }) ||
    (mtimeMs < leftAt && (copied[path]?.startsWith(`${size} `) ?? !isListed))
  const saved = listFiles(from, OWN_TO_PLACE)
    .filter(file => !BY_ITSELF.test(file.path) && !isKnown(file) && isInside(join(from, file.path), from))
    .map(({ path }) => path)
  if (saved.length === 0) return
  throw new ExplainedError(
    `Nothing was deleted. This was saved in the old location after the move: ${clip(saved.join(', '), 400)}. Move it to the new one or delete it, then try again.`,
  )
}

function readCopied(to: string): Copied {
  const file = join(to, ARRIVAL, COPIED)
  return existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')) : {}
}

const stateOf = ({ size, mtimeMs }: Pick<TreeFile, 'size' | 'mtimeMs'>) => `${size} ${mtimeMs}`

async function copyFiles(files: readonly TreeFile[], { from, to }: CopyOrder, report: Report) {
  const total = files.length
  report({ phase: 'copy', current: 0, total, message: `Copying ${total} files…` })
  const count = counter(report, 'copy', total, current => `Copying… ${current} / ${total}`)
  mkdirSync(join(to, ARRIVAL), { recursive: true, mode: 0o700 })
  // An earlier copy stays until this one is whole: the drive can go, or the application end, in the middle of a file.
  // The first one counts only once all of it is there, and Windows has each new file wait before it can be renamed.
  const isFirst = !existsSync(join(to, DATABASE_FILE))
  const draft = join(to, ARRIVAL, 'copying')
  patiently(() => rmSync(draft, { force: true }))
  for (const { path } of files) {
    const [source, copy] = [join(from, path), join(to, path)]
    try {
      mkdirSync(dirname(copy), { recursive: true, mode: 0o700 })
      if (path === DATABASE_FILE) copyDatabase(source, copy)
      else if (isFirst) copyFileSync(source, copy)
      else {
        copyFileSync(source, draft)
        patiently(() => renameSync(draft, copy))
      }
    } catch (error) {
      if (hasGone(source) && existsSync(join(from, DATABASE_FILE))) continue
      const failed = `Copy failed at ${path}`
      throw new ExplainedError(`${failed}: ${messageOf(error)}`, `${failed}: ${forUser(error, 'copy')}`)
    }
    count()
  }
}

function compareSizes(files: readonly TreeFile[], { from, to }: CopyOrder, report: Report): void {
  const total = files.length
  report({ phase: 'verify', current: 0, total, message: 'Verifying copy…' })
  const count = counter(report, 'verify', total, current => `Verifying… ${current} / ${total}`)
  for (const file of files) {
    const copy = statSync(join(to, file.path), { throwIfNoEntry: false })
    if (copy?.size !== file.size && !hasChanged(file, from)) {
      throw new ExplainedError(
        copy
          ? `Verification failed — size mismatch for ${file.path}: source ${file.size}B, destination ${copy.size}B.`
          : `Verification failed — missing file at destination: ${file.path}`,
      )
    }
    count()
  }
  const message = `Verified — ${total} files, all sizes match.`
  report({ phase: 'verify', current: total, total, message })
}

const hasGone = (path: string) => !existsSync(path)

/** The database always counts as changed: it is in use, and `copyDatabase` makes sure of its copy. */
function hasChanged(file: TreeFile, folder: string): boolean {
  const now = statSync(join(folder, file.path), { throwIfNoEntry: false })
  return file.path === DATABASE_FILE || !now || stateOf(now) !== stateOf(file)
}
