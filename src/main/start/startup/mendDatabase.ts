/*
 * Lets the user replace a workspace database that is damaged or missing. `mendDatabase` looks up
 * the newest backup once, then asks again and again until a replacement is prepared or the user
 * quits. `prepare` fills a new folder with an unpacked backup or a new database, and only after
 * that hands the folder's name to `planDatabase`. The code here does no more with `DB_PATH` itself
 * than look whether it exists.
 */
import { existsSync, mkdirSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { dialog, type OpenDialogOptions } from 'electron'
import { forUser } from '../../frame/errors/index.ts'
import { DATABASE_FILE, workOnFiles } from '../../frame/fileWork/index.ts'
import { DB_PATH, openDatabase, WORKSPACE_DIR } from '../../frame/storage/index.ts'
import { localMinute } from '../../frame/text/index.ts'
import { planDatabase, restoredFolder } from '../../keeping/arrival/index.ts'
import { type FoundBackup, latestBackup } from '../../keeping/backup/index.ts'

const PICKER: OpenDialogOptions = {
  title: 'Choose a Backup',
  properties: ['openFile'],
  filters: [{ name: 'DuvevOV Backup', extensions: ['zip'] }],
}

/** Asks what is to take the place of a damaged database. Answers whether the next start has one. */
export async function mendDatabase(): Promise<boolean> {
  const latest = await latestBackup()
  for (;;) {
    const choice = await ask(latest)
    if (choice === 'quit') return false
    try {
      // False means that no file was picked. Like an error, that leads back to the question.
      if (await prepare(choice, latest)) return true
    } catch (error) {
      dialog.showErrorBox('This backup can’t be used', forUser(error, 'workspace: database'))
    }
  }
}

async function prepare(choice: 'latest' | 'other' | 'new', latest?: FoundBackup): Promise<boolean> {
  // The time in the name gives a new attempt its own folder, apart from what a failed one may have
  // left.
  const name = `damaged-${Date.now()}`
  const folder = restoredFolder(WORKSPACE_DIR, name)
  if (choice === 'new') createDatabase(join(folder, DATABASE_FILE))
  else {
    // A cancelled dialog has an empty `filePaths`, so `archive` is undefined.
    const archive = choice === 'latest' ? latest?.archive : (await dialog.showOpenDialog(PICKER)).filePaths[0]
    if (!archive) return false
    await workOnFiles('unpackDatabase', { archive, folder })
  }
  // Has to stay last: if unpacking throws, nothing has been planned.
  planDatabase(WORKSPACE_DIR, name)
  return true
}

/** Without any content its file would be empty, and taken for another damaged one. */
function createDatabase(path: string): void {
  mkdirSync(dirname(path), { recursive: true, mode: 0o700 })
  const database = openDatabase(path)
  // Switching to WAL makes SQLite write the file's first page, so it is no longer empty.
  database.exec('PRAGMA journal_mode = WAL')
  database.close()
}

async function ask(latest?: FoundBackup): Promise<'latest' | 'other' | 'new' | 'quit'> {
  const choices = latest
    ? ({
        latest: `Use the backup of ${localMinute(latest.madeAt)}`,
        other: 'Choose another one',
        quit: 'Quit',
      } as const)
    : ({ other: 'Choose a backup', new: 'Begin with an empty one', quit: 'Quit' } as const)
  const isThere = existsSync(DB_PATH)
  const kept = `Whatever you choose, ${isThere ? 'the damaged one is kept, and ' : ''}all files stay as they are: notes, results and keys.`
  // Keys and button texts come from the same object in the same order, so the number of the button
  // pressed finds its key. Without a backup, 1 is `new`. `quit` has to stay last, as `cancelId`
  // points there.
  const keys = Object.keys(choices) as (keyof typeof choices)[]
  const { response } = await dialog.showMessageBox({
    type: 'warning',
    message: `The database of your workspace is ${isThere ? 'damaged' : 'missing'}`,
    detail: latest
      ? `Agents, tasks and conversations can be taken from a backup (${latest.archive}), as they were then. ${kept}`
      : `It holds your agents, tasks and conversations: ${DB_PATH}. No backup was found in the usual places. ${kept}`,
    buttons: Object.values(choices),
    defaultId: 0,
    cancelId: keys.length - 1,
    noLink: true,
  })
  return keys[response] ?? 'quit'
}
