import { join } from 'node:path'
import { db } from './db.ts'
import { realPathInside } from './realPathInside.ts'
import { WORKSPACE_DIR, WORKSPACE_PATH } from './root.ts'

/** Each column that holds paths of files in the workspace, and the folder in which these lie. */
const COLUMNS = [
  { table: 'tasks', column: 'artifact_path', folder: 'workspace/artifacts' },
  {
    table: 'computer_use_iterations',
    column: 'screenshot_path',
    folder: 'workspace/control-recordings',
  },
  { table: 'meetings', column: 'transcript_path', folder: 'workspace/meetings' },
  { table: 'meetings', column: 'minutes_path', folder: 'workspace/meetings' },
  { table: 'curriculum_sources', column: 'local_path', folder: 'memory/agent-self' },
] as const

/**
 * Adapts stored paths after the workspace was moved, even if another system has written them. If a file isn't in the
 * new place either, its path stays as it was.
 */
export function followWorkspace(): void {
  db.transaction(() => {
    db.run('UPDATE workspaces SET path = ?1 WHERE path <> ?1', [WORKSPACE_PATH])
    db.run('UPDATE workspace_config SET workspace_path = ?1 WHERE workspace_path <> ?1', [WORKSPACE_PATH])
    for (const { table, column, folder } of COLUMNS) {
      const own = join(WORKSPACE_DIR, folder, '/')
      // Two ranges, of which an index on the column only has to be read where there is something in them.
      const strangers = db.all<{ row: number; path: string }>(
        `SELECT rowid AS row, ${column} AS path FROM ${table} WHERE ${column} < ? OR ${column} >= ?`,
        [own, after(own)],
      )
      for (const { row, path } of strangers) {
        const here = placeHere(path, folder)
        if (here) db.run(`UPDATE ${table} SET ${column} = ? WHERE rowid = ?`, [here, row])
      }
    }
  })
}

/** The first text behind all those that begin with this one. */
const after = (start: string) =>
  start.slice(0, -1) + String.fromCharCode(start.charCodeAt(start.length - 1) + 1)

/** The same file below the running workspace. */
function placeHere(path: string, folder: string): string | null {
  const steps = path.split(/[\\/]/)
  const [outer, inner] = folder.split('/')
  const at = steps.findLastIndex((step, index) => step === outer && steps[index + 1] === inner)
  const here = join(WORKSPACE_DIR, ...steps.slice(at))
  return at >= 0 && realPathInside(join(WORKSPACE_DIR, folder), here) ? here : null
}
