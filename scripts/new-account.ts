// Removes the account of the present workspace, for somebody who has lost the password. The next start asks for a new
// one. All else in the workspace stays.
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { activeRoot, DATABASE } from '../src/main/frame/storage/pointer.ts'

const root = activeRoot()
const path = join(root, 'workspace', DATABASE)
if (existsSync(path)) {
  const database = new DatabaseSync(path, { timeout: 5000 })
  database.exec('DELETE FROM users')
  database.close()
  console.log(`The account of ${root} is forgotten. Start DuvevOV again and register a new one.`)
} else {
  console.error(`There is no workspace in ${root}.`)
  process.exitCode = 1
}
