import { type ChildProcess, spawn } from 'node:child_process'
import { existsSync } from 'node:fs'
import { constants } from 'node:os'
import { createInterface } from 'node:readline/promises'
import { DatabaseSync } from 'node:sqlite'
import { activeRoot } from '../src/main/frame/storage/pointer.ts'
import { databaseUnder } from '../src/main/frame/storage/root.ts'
import { partFromProgram } from '../src/main/start/startup/partFromProgram.ts'
import { headless } from '../src/shell/browser/start.ts'
import { provideBrowser } from './setup/browser.ts'
import { buildIfChanged, isBuilt } from './setup/build.ts'
import { orExplain, runQuietly } from './setup/command.ts'
import { type Command, environment, inElectron, isElectronWanted, onOwnShell } from './setup/desktop.ts'
import { installPackages } from './setup/packages.ts'

const isElectronTried = isElectronWanted || process.platform === 'darwin' || process.platform === 'win32'

const WITHOUT_ELECTRON = `DuvevOV can open in a browser window instead. Keys and sign-ins that were entered in Electron can't be
read there, nor the other way round: their cards then ask for them again. Nothing else is lost.`

await orExplain(async () => {
  // What stops the start is said before minutes of installing, not after them.
  const refusal = partFromProgram(activeRoot(), process.cwd())
  if (refusal) throw new Error(refusal)
  // What runs still loads files that would be replaced.
  if (!isBuilt() && isOpen(databaseUnder(activeRoot()))) {
    throw new Error('DuvevOV is still open. Quit it, then start this version again.')
  }
  if (!isElectronTried) await provideBrowser()
  await installPackages()
  const desktop = (await findElectron()) ?? (await inBrowser())
  await buildIfChanged()
  open(desktop)
})

/** Whether the application runs: it then holds its database. What else is wrong with that, it says itself. */
function isOpen(path: string): boolean {
  if (!existsSync(path)) return false
  try {
    using database = new DatabaseSync(path)
    database.exec('PRAGMA locking_mode = EXCLUSIVE; SELECT 1 FROM sqlite_schema')
    return false
  } catch (error) {
    return (error as { errcode?: number }).errcode === 5
  }
}

async function inBrowser(): Promise<Command> {
  await provideBrowser()
  if (headless) console.log('There is no display here, so the windows open unseen.')
  return onOwnShell()
}

async function findElectron(): Promise<Command | undefined> {
  if (isElectronWanted) return inElectron()
  if (!isElectronTried) return undefined
  for (;;) {
    try {
      return inElectron()
    } catch (error) {
      console.log(`${(error as Error).message}\n${WITHOUT_ELECTRON}`)
      if (!(await isTriedAgain())) return undefined
    }
  }
}

/** Asks whether to try the download again. If nobody can be asked, the application opens in the browser. */
async function isTriedAgain(): Promise<boolean> {
  if (!process.stdin.isTTY) return false
  const terminal = createInterface({ input: process.stdin, output: process.stdout })
  terminal.on('SIGINT', () => process.exit(130))
  const answer = await terminal.question('Press Enter to try the download again, or type b for the browser: ')
  terminal.close()
  return answer.trim().toLowerCase() !== 'b'
}

/**
 * Starts the application. Passes on the arguments and every signal that asks it to end, and ends with its exit status.
 */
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

/**
 * Asks the application to end. On Windows a signal would kill it, so its windows are asked to close. If it has none, it
 * is told by the terminal itself.
 */
function askToEnd(application: ChildProcess, signal: NodeJS.Signals): void {
  if (process.platform === 'win32') void runQuietly('taskkill', ['/pid', `${application.pid}`])
  else application.kill(signal)
}
