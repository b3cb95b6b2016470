import { type SpawnOptions, spawn } from 'node:child_process'
import { constants } from 'node:os'

/**
 * Runs a program and answers its status. If a signal has ended it, that is 128 and the signal's number, as in a shell.
 */
export function run(command: string, args: readonly string[], options: SpawnOptions = {}): Promise<number> {
  return new Promise((resolve, reject) => {
    const child = spawn(command, args, { stdio: 'inherit', ...options })
    child.on('error', reject)
    child.on('exit', (code, signal) => resolve(code ?? 128 + (signal ? constants.signals[signal] : 0)))
  })
}

/** As `run`, but with the output as a result. */
export async function runQuietly(command: string, args: readonly string[], options: SpawnOptions = {}) {
  const pieces: Buffer[] = []
  const status = await new Promise<number>((resolve, reject) => {
    const child = spawn(command, args, { ...options, stdio: ['ignore', 'pipe', 'pipe'] })
    child.stdout.on('data', piece => pieces.push(piece))
    child.stderr.on('data', piece => pieces.push(piece))
    child.on('error', reject)
    child.on('close', (code, signal) => resolve(code ?? 128 + (signal ? constants.signals[signal] : 0)))
  })
  return { status, output: Buffer.concat(pieces).toString() }
}

/** Does the work of a script. If it fails, only a sentence is printed, since the reader may not be its developer. */
export async function orExplain(work: () => Promise<unknown>): Promise<void> {
  try {
    await work()
  } catch (error) {
    console.error((error as Error).message)
    process.exitCode = 1
  }
}
