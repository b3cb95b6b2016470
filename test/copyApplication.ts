import { cpSync, mkdirSync } from 'node:fs'
import type { Home } from './home.ts'

/** A copy of the built application, for `start({ home, main })`, with a folder for companion programs of its own. */
export function copyApplication(home: Home) {
  cpSync('out', home.inside('app/out'), { recursive: true })
  cpSync('package.json', home.inside('app/package.json'))
  mkdirSync(home.inside('app/resources'))
  return { main: home.inside('app/out/main/index.js'), resources: home.inside('app/resources') }
}
