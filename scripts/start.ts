import { type ChildProcess, spawn } from 'node:child_process'
import { constants } from 'node:os'
import { headless } from '../src/shell/browser/start.ts'
import { provideBrowser } from './setup/browser.ts'
import { buildIfChanged } from './setup/build.ts'
import { orExplain, runQuietly } from './setup/command.ts'
import { type Command, environment, inElectron, isElectronWanted, onOwnShell } from './setup/desktop.ts'
import { installPackages } from './setup/packages.ts'

await orExplain(async () => {
  await installPackages()
  const desktop = findElectron() ?? (await inBrowser())
  await buildIfChanged()
  open(desktop)
})

async function inBrowser(): Promise<Command> {
  await provideBrowser()
  if (headless) console.log('There is no display here, so the windows open unseen.')
  return onOwnShell()
}

function findElectron(): Command | undefined {
  if (isElectronWanted) return inElectron()
  if (process.platform !== 'darwin' && process.platform !== 'win32') return undefined
  try {
    return inElectron()
  } catch {
    console.log('Electron could not be downloaded. The application opens in a browser window instead.')
    return undefined
  }
}

/** Passes on the arguments, every signal that asks for an end, and the status in the end. */
function open({ program, args }: Command): void {
  const given = process.argv.slice(2)
  const isForRuntime = (arg: string) => arg.startsWith('--inspect')
  const before = given.filter(isForRuntime)
  const after = given.filter(arg => !isForRuntime(arg))
  const application = spawn(program, [...before, ...args, ...after], { stdio: 'inherit', env: environment() })
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
    process.on(signal, () => askToEnd(application, signal))
  }
  application.on('exit', (code, signal) =>
    process.exit(code ?? 128 + (signal ? constants.signals[signal] : 0)),
  )
}

/** A signal would kill it on Windows. There its windows are asked to close; without any, it hears the terminal itself. */
function askToEnd(application: ChildProcess, signal: NodeJS.Signals): void {
  if (process.platform === 'win32') void runQuietly('taskkill', ['/pid', `${application.pid}`])
  else application.kill(signal)
}
