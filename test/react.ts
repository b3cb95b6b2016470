import { readFileSync } from 'node:fs'
import { join } from 'node:path'

const MODULES = {
  react: 'react/cjs/react',
  scheduler: 'scheduler/cjs/scheduler',
  'react-dom': 'react-dom/cjs/react-dom',
  'react-dom/client': 'react-dom/cjs/react-dom-client',
}

/** A script that lets a page load React with `require`, so that a test can build its page with it. */
export function reactScript(): string {
  const modules = Object.entries(MODULES).map(([name, file]) => {
    const source = readFileSync(join('node_modules', `${file}.production.js`), 'utf8')
    return `${JSON.stringify(name)}(exports, module) {${source}\n}`
  })
  return `const modules = {${modules.join(',\n')}}
const loaded = {}
function require(name) {
  if (!loaded[name]) {
    loaded[name] = { exports: {} }
    modules[name](loaded[name].exports, loaded[name])
  }
  return loaded[name].exports
}`
}
