import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process'
import { existsSync } from 'node:fs'
import { audioTap } from '../../../../contract/companions.ts'
import { companionPath, replyIn } from '../../../frame/desktopAccess/index.ts'
import { messageOf } from '../../../frame/errors/index.ts'
import { createFrameParser } from './frames.ts'

const ANSWERS_IN_MS = 10_000
/**
 * The program sends something at least this often while it captures, even if that is silence. If nothing comes, it
 * hangs.
 */
const SENDS_IN_MS = 5000
const LOOK_AFTER_APP_MS = 60_000
/** How long the program may take to end by itself. After that it is killed. */
const ENDS_IN_MS = 2000
const MOST_DETAIL = 2000

/** Whose sound is captured. */
export interface TapTarget {
  /** On Windows the name of its process. */
  readonly bundleId: string
  readonly windowTitleHint: string | undefined
}

interface TapListener {
  readonly onFrame: (samples: Buffer) => void
  readonly onSpeechStart: () => void
  readonly onSpeechEnd: () => void
  /** The capture has ended by itself, or couldn't begin. */
  readonly onExit: (reason: string) => void
}

/** Captures what an application plays until the returned function is called, or until its process `pid` has ended. */
export function startAudioTap(target: TapTarget, pid: number, listener: TapListener): () => void {
  let isOver = false
  let isCapturing = false
  let misses = 0

  const program = launch({
    onMessage({ id, ok, evt, error }) {
      if (isOver) return
      const reason = typeof error === 'string' ? error : 'unknown'
      if (id === 1 && !isCapturing) {
        if (ok !== true) return exit(reason)
        isCapturing = true
        clearTimeout(watch)
        watch = setTimeout(exit, SENDS_IN_MS, 'starved')
      } else if (evt === 'speechStart') listener.onSpeechStart()
      else if (evt === 'speechEnd') listener.onSpeechEnd()
      else if (evt === 'streamStopped') exit(reason)
    },
    onFrame(samples) {
      if (isOver) return
      if (isCapturing) watch.refresh()
      // A sample has two bytes. Half a one would shift all that follows, and turn it into noise.
      listener.onFrame(samples.subarray(0, samples.length & ~1))
    },
    onGone: exit,
  })
  let watch = setTimeout(exit, ANSWERS_IN_MS, 'helper timeout')
  const lookAfterApp = setInterval(() => {
    misses = isRunning(pid) ? 0 : misses + 1
    if (misses > 1) exit('app-quit')
  }, LOOK_AFTER_APP_MS)
  program.send({ id: 1, cmd: 'start', ...target })

  function end(): void {
    if (isOver) return
    isOver = true
    clearTimeout(watch)
    clearInterval(lookAfterApp)
    program.send({ id: 2, cmd: 'stop' })
    program.end()
  }

  function exit(reason: string): void {
    if (isOver) return
    end()
    listener.onExit(reason)
  }
  return end
}

/** Whether the system lets the user's applications be heard. */
export function probeScreenPermission(): Promise<'granted' | 'denied' | 'no-helper'> {
  return new Promise(resolve => {
    const answer = (permission: 'granted' | 'denied' | 'no-helper') => {
      clearTimeout(late)
      program.end()
      resolve(permission)
    }
    const program = launch({
      onMessage({ permission }) {
        if (permission === 'granted' || permission === 'denied') answer(permission)
      },
      onFrame() {},
      onGone: () => answer('no-helper'),
    })
    const late = setTimeout(answer, ANSWERS_IN_MS, 'no-helper')
    program.send({ id: 1, cmd: 'probe' })
  })
}

interface Program {
  readonly onMessage: (message: NonNullable<ReturnType<typeof replyIn>>) => void
  readonly onFrame: (samples: Buffer) => void
  /** Called once, and never before `launch` has returned. */
  readonly onGone: (reason: string) => void
}

/** Starts the program that captures sound. */
function launch({ onMessage, onFrame, onGone }: Program) {
  const path = companionPath(audioTap(process.platform))
  const gone = (reason: string) => void setImmediate(onGone, reason)
  const nothing = { send() {}, end() {} }
  if (!existsSync(path)) {
    gone('no-helper')
    return nothing
  }
  let child: ChildProcessWithoutNullStreams
  try {
    child = spawn(path, { windowsHide: true })
  } catch (error) {
    gone(messageOf(error))
    return nothing
  }
  const kill = () => void child.kill('SIGKILL')
  // The program wouldn't end by itself if the application ends before it.
  process.once('exit', kill)
  let said = ''
  const read = createFrameParser(line => {
    const message = replyIn(line)
    if (message) onMessage(message)
  }, onFrame)
  child.stdout.on('data', read)
  child.stderr.setEncoding('utf8').on('data', piece => {
    said = `${said}${piece}`.slice(-MOST_DETAIL)
  })
  // Writing to a program that has just ended fails. That it has ended is told by "close" below.
  child.stdin.on('error', () => {})
  child.on('error', error => onGone(error.message))
  let late: NodeJS.Timeout | undefined
  child.on('exit', () => {
    clearTimeout(late)
    process.off('exit', kill)
  })
  child.on('close', () => {
    if (said.trim()) console.warn(`[Meeting] app-audio tap diagnostics: ${said.trim()}`)
    onGone('helper-exited')
  })
  return {
    send: (command: object) => void child.stdin.write(`${JSON.stringify(command)}\n`),
    end(): void {
      child.stdin.end()
      if (child.exitCode === null) late = setTimeout(kill, ENDS_IN_MS)
    },
  }
}

function isRunning(pid: number): boolean {
  try {
    return process.kill(pid, 0)
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM'
  }
}
