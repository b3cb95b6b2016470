import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { app } from 'electron'
import { ExplainedError } from '../errors/index.ts'

/** An answer of the program, which is one line of JSON. The other fields depend on the command. */
export interface Reply {
  readonly ok: boolean
  readonly error?: string
  /** Set if the program has taken the command, and nobody knows whether it was carried out. */
  readonly mayBeDone?: true
  readonly [field: string]: unknown
}

export interface Command {
  readonly cmd: string
  readonly [field: string]: unknown
}

interface Wording {
  readonly missing: string
  /** What the user can do if the program is missing or damaged. */
  readonly remedy: string
  readonly notRunning: string
  readonly late: string
  readonly exited: string
}

const STARTS_IN_MS = 120

/** The path at which a program that comes with the application has to be. It may not exist. */
export function companionPath(name: string): string {
  // Node itself has no resources folder.
  const installed = process.resourcesPath && join(process.resourcesPath, name)
  return installed && existsSync(installed) ? installed : join(app.getAppPath(), 'resources', name)
}

/** A helper program for what this process can't do in other applications. They exchange lines of JSON. */
export function companion(name: string, wording: Wording, timeoutMs: number, onEnd = () => {}) {
  let child: ChildProcessWithoutNullStreams | null = null
  let last = 0
  const pending = new Map<number, (reply: Reply) => void>()
  /** Set when the program is to stop while somebody still waits for an answer. It ends after the last one. */
  let isUnwanted = false

  function completeAll(reply: Reply): void {
    for (const complete of pending.values()) complete(reply)
    pending.clear()
  }

  function read(line: string): void {
    const reply = replyIn(line)
    const id = Number(reply?.id)
    if (reply) pending.get(id)?.(reply)
    settle(id)
  }

  function settle(id: number): void {
    pending.delete(id)
    if (isUnwanted) stop()
  }

  function stop(): void {
    isUnwanted = pending.size > 0
    if (!child || isUnwanted) return
    write({ cmd: 'quit' })
    child.kill()
    child = null
    onEnd()
  }

  async function start(): Promise<void> {
    isUnwanted = false
    if (child) return
    const path = companionPath(name)
    if (!existsSync(path)) {
      throw new ExplainedError(`${wording.missing} at ${path}. ${wording.remedy}`)
    }
    const started = spawn(path, { windowsHide: true })
    child = started
    let buffer = ''
    started.stdout.setEncoding('utf8').on('data', piece => {
      const lines = `${buffer}${piece}`.split('\n')
      buffer = lines.pop() ?? ''
      for (const line of lines) read(line)
    })
    started.stderr.on('data', piece => console.warn(`[Control] ${name}: ${String(piece).trim()}`))
    // The program may have ended already. Its exit then answers whoever has written.
    started.stdin.on('error', () => {})
    const gone = () => {
      if (child !== started) return
      child = null
      onEnd()
      completeAll({ ok: false, error: wording.exited, mayBeDone: true })
    }
    const failed = new Promise<never>((_resolve, reject) => {
      const fail = (why: string) => reject(new ExplainedError(`${name} ${why}. ${wording.remedy}`))
      started.once('error', cause => {
        gone()
        fail(`can’t be started: ${cause.message}`)
      })
      // Systems end a program that they don't trust, such as one that was downloaded.
      started.once('exit', () => child === started && fail('ended as soon as it was started'))
    })
    started.on('exit', gone)
    await Promise.race([sleep(STARTS_IN_MS), failed])
  }

  const write = (command: object) => child?.stdin.write(`${JSON.stringify({ id: ++last, ...command })}\n`)

  return {
    isRunning: () => child !== null,
    start,
    /** Sends a command and never fails: an error is a part of the reply. It doesn't start the program. */
    send(command: Command, waitMs = timeoutMs): Promise<Reply> {
      if (!child) return Promise.resolve({ ok: false, error: wording.notRunning })
      write(command)
      const id = last
      return new Promise(resolve => {
        const late = setTimeout(() => {
          settle(id)
          resolve({ ok: false, error: wording.late, mayBeDone: true })
        }, waitMs)
        pending.set(id, reply => {
          clearTimeout(late)
          resolve(reply)
        })
      })
    },
    stop,
  }
}

/** A line as a reply; undefined if it isn't an object, since such a program can write anything. */
export function replyIn(line: string): Reply | undefined {
  try {
    const reply = JSON.parse(line)
    return typeof reply === 'object' && reply !== null ? reply : undefined
  } catch {
    return undefined
  }
}
