import { existsSync, mkdirSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { ExplainedError, messageOf } from '../../errors/index.ts'
import { realPath } from '../../storage/realPathInside.ts'
import { type Database, openDatabase } from '../../storage/sqlite.ts'
import { ARRIVAL, DATABASE_FILE, LEFT } from '../tree.ts'
import { hashOf, overwrite, readIfThere } from './files.ts'
import { VAULT_SUBFOLDER } from './naming.ts'

/** Says which workspace has filled the folder: its id, and below it where it lies. */
const OWNER_FILE = '.duvevov-workspace'

export interface Claim {
  readonly vault: string
  /** The workspace's id. A backup and a copy of its folder have the same. */
  readonly owner: string
  /** The folder in which the workspace lies. */
  readonly home: string
  /** Whether it was restored, and its user hasn't chosen the vault since. */
  readonly isRestored?: boolean
}

/** Makes the mirror's folder this workspace's own. Two in one folder would read each other's memory. */
export function claimVault({ vault, owner, home, isRestored = false }: Claim): void {
  const root = join(vault, VAULT_SUBFOLDER)
  const path = join(root, OWNER_FILE)
  try {
    if (!statSync(root, { throwIfNoEntry: false })) mkdirSync(root)
    const found = readIfThere(path)
    const [id = '', last = ''] = found?.toString().trim().split(/\r?\n/) ?? []
    if (id && id !== owner) throw belongsToAnother(root)
    if (last && realPath(last) === realPath(home)) return
    if (last && isInUse(last, owner)) throw isMirroredTo(root, last)
    if (id && isRestored) throw mayBelongToAnother(root)
    overwrite(path, Buffer.from(`${owner}\n${home}`), found && hashOf(found))
  } catch (error) {
    if (error instanceof ExplainedError) throw error
    throw new ExplainedError(
      `DuvevOV can't write into the vault ${root} (${messageOf(error)}). Nothing has been lost: your agents keep their files. Make the folder writable, or choose another vault.`,
    )
  }
}

/** Whether a workspace still lies in a folder, and hasn't moved away from there. */
const isInUse = (home: string, owner: string) =>
  existsSync(join(home, DATABASE_FILE)) && !existsSync(join(home, ARRIVAL, LEFT)) && !isAnother(home, owner)

/** Whether a new workspace has begun in a folder, after its user has taken the former one elsewhere by hand. */
function isAnother(home: string, owner: string): boolean {
  let database: Database | undefined
  try {
    database = openDatabase(join(home, DATABASE_FILE), { readOnly: true })
    return !database.get('SELECT key FROM app_prefs WHERE value = ?', [owner])
  } catch {
    return false
  } finally {
    database?.close()
  }
}

const isMirroredTo = (root: string, home: string) =>
  new ExplainedError(
    `The workspace in ${home} mirrors its agents into ${root}, and this one is a copy of it. Choose another vault here. This one is free once that workspace is gone.`,
  )

const belongsToAnother = (root: string) =>
  new ExplainedError(
    `Another workspace mirrors its agents into ${root}. To use this vault here, rename or delete that folder first, or choose another vault.`,
  )

const mayBelongToAnother = (root: string) =>
  new ExplainedError(
    `This workspace was restored from a backup, and another one may mirror its agents into ${root}. Nothing is synced until you choose a vault for it again.`,
  )
