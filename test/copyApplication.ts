import { cpSync, mkdirSync, symlinkSync } from 'node:fs'
import { resolve } from 'node:path'
import type { Home } from './home.ts'

/** Copies the built application, for `start({ home, main })`. The copy has its own folder for companion programs. */
export function copyApplication(home: Home) {
  cpSync('out', home.inside('app/out'), { recursive: true })
  cpSync('package.json', home.inside('app/package.json'))
  symlinkSync(resolve('node_modules'), home.inside('app/node_modules'))
  mkdirSync(home.inside('app/resources'))
  return { main: home.inside('app/out/main/index.js'), resources: home.inside('app/resources') }
}
