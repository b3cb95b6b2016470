import { type ChildProcess, spawn } from 'node:child_process'
import { readFileSync, writeFileSync } from 'node:fs'
import { stripTypeScriptTypes } from 'node:module'
import { createServer } from 'node:net'
import { resolve } from 'node:path'
import { type Command, inElectron, isElectronWanted, onOwnShell } from '../scripts/setup/desktop.ts'
import { type CallInside, callsInto } from './calls.ts'
import { type Person, personAt } from './person.ts'

export interface RunningProcess {
  readonly pid: number
  readonly person: Person
  /** Calls a function in its main process. That only works if it runs from its sources. */
  readonly call: CallInside
  /** Everything that it has written to its standard output and error. */
  output(): string
  /** Resolves with its exit status, or with the name of the signal that has ended it. */
  readonly ended: Promise<number | string>
  isRunning(): boolean
  signal(name: NodeJS.Signals): void
}

const started = new Set<ChildProcess>()
process.on('exit', () => {
  for (const child of started) child.kill('SIGKILL')
})

/** Starts the built application, or another one. The test answers in place of the user. */
export function startProcess(args: readonly string[], env: NodeJS.ProcessEnv, main?: string): RunningProcess {
  const { program, args: own } = isElectronWanted ? inElectronForTests(env, main) : onOwnShellForTests(main)
  const child = spawn(program, [...own, ...args], { env, stdio: ['ignore', 'pipe', 'pipe', 'ipc'] })
  started.add(child)
  let output = ''
  child.stdout?.on('data', piece => (output += piece))
  child.stderr?.on('data', piece => (output += piece))
  const ended = new Promise<number | string>(resolve => {
    child.on('exit', (code, signal) => {
      started.delete(child)
      resolve(code ?? signal ?? 'unknown')
    })
  })
  return {
    pid: child.pid ?? 0,
    person: personAt(child),
    call: callsInto(child),
    output: () => output,
    ended,
    isRunning: () => started.has(child),
    signal: name => void child.kill(name),
  }
}

function onOwnShellForTests(main?: string): Command {
  const { program, args } = onOwnShell(main)
  return { program, args: ['--import', new URL('inside.ts', import.meta.url).href, ...args] }
}

/**
 * The command that starts the application in Electron. The files for it have to be JavaScript there, and the user's
 * folders are set in another way.
 */
function inElectronForTests(env: NodeJS.ProcessEnv, main?: string): Command {
  const { program, args } = inElectron(main)
  const inside = ['inside', 'insideElectron'].flatMap(name => {
    const source = readFileSync(new URL(`${name}.ts`, import.meta.url), 'utf8')
    const file = resolve(`out/${name}.mjs`)
    writeFileSync(file, stripTypeScriptTypes(source))
    return ['-r', file]
  })
  return { program, args: [...inside, ...args, `--user-data-dir=${env.XDG_CONFIG_HOME}/electron`] }
}

export function freePort(): Promise<number> {
  return new Promise((resolve, reject) => {
    const server = createServer()
    server.on('error', reject)
    server.listen(0, '127.0.0.1', () => {
      const { port } = server.address() as { port: number }
      server.close(() => resolve(port))
    })
  })
}
