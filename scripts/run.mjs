// `node scripts/run.mjs <name> …` runs scripts/<name>.ts under Node 24. Where an older Node is found,
// that one is fetched into .runtime first. This file itself has to run on Node 20.
import { spawn, spawnSync } from 'node:child_process'
import { existsSync } from 'node:fs'
import { constants } from 'node:os'
import { delimiter, dirname, join } from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'

const NEEDED = 24
const windows = process.platform === 'win32'
const root = dirname(dirname(fileURLToPath(import.meta.url)))
const runtime = join(root, '.runtime', 'node_modules', 'node', 'bin', windows ? 'node.exe' : 'node')

const [name = '', ...args] = process.argv.slice(2)
const script = join(root, 'scripts', `${name}.ts`)

process.chdir(root)
if (Number.parseInt(process.versions.node, 10) >= NEEDED) {
  process.argv = [process.argv[0], script, ...args]
  await import(pathToFileURL(script).href)
} else {
  if (!works(runtime)) fetchRuntime()
  goOnWith(runtime)
}

function works(node) {
  return existsSync(node) && spawnSync(node, ['--version']).status === 0
}

function fetchRuntime() {
  console.log(`Node ${NEEDED} is needed and this is ${process.version}: fetching it into .runtime …`)
  const packages = [
    'install',
    '--prefix',
    '.runtime',
    '--no-save',
    '--no-update-notifier',
    '--loglevel=error',
    `node@${NEEDED}`,
  ]
  const npm = process.env.npm_execpath
  const fetched = npm
    ? spawnSync(process.execPath, [npm, ...packages], { stdio: 'inherit' })
    : spawnSync('npm', packages, { stdio: 'inherit', shell: windows })
  if (fetched.status === 0 && works(runtime)) return
  console.error(`Node ${NEEDED} could not be fetched. Install Node ${NEEDED} or newer and try again.`)
  process.exit(1)
}

// First on PATH as well: npm chooses package versions by the Node that runs it.
function goOnWith(node) {
  const path = dirname(node) + delimiter + process.env.PATH
  const child = spawn(node, [script, ...args], { stdio: 'inherit', env: { ...process.env, PATH: path } })
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => child.kill(signal))
  child.on('exit', (code, signal) => process.exit(code ?? 128 + constants.signals[signal]))
}
