import { mkdirSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { ExplainedError, messageOf } from '../../errors/index.ts'
import { hashOf, overwrite, readIfThere } from './files.ts'
import { VAULT_SUBFOLDER } from './naming.ts'

/** Says which workspace has filled the folder. */
const OWNER_FILE = '.duvevov-workspace'

/** Makes the mirror's folder this workspace's own. Two in one folder would read each other's memory. */
export function claimVault({ vault, owner }: { readonly vault: string; readonly owner: string }): void {
  const root = join(vault, VAULT_SUBFOLDER)
  const path = join(root, OWNER_FILE)
  try {
    if (!statSync(root, { throwIfNoEntry: false })) mkdirSync(root)
    const found = readIfThere(path)
    if (!found?.length) overwrite(path, Buffer.from(owner), found && hashOf(found))
    else if (found.toString().trim() !== owner) throw belongsToAnother(root)
  } catch (error) {
    if (error instanceof ExplainedError) throw error
    throw new ExplainedError(
      `DuvevOV can't write into the vault ${root} (${messageOf(error)}). Nothing has been lost: your agents keep their files. Make the folder writable, or choose another vault.`,
    )
  }
}

const belongsToAnother = (root: string) =>
  new ExplainedError(
    `Another workspace mirrors its agents into ${root}. To use this vault here, rename or delete that folder first, or choose another vault.`,
  )
