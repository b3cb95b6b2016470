import { isMainThread, isMarkedAsUntransferable, parentPort, Worker } from 'node:worker_threads'
import type { WorkspaceProgress } from '../../../contract/index.ts'
import { ExplainedError } from '../errors/index.ts'
import { copyWorkspace, expectNothingSaved } from './copyWorkspace.ts'
import { diagnose } from './diagnose.ts'
import { claimVault } from './mirror/claimVault.ts'
import { mirrorVault } from './mirror/mirrorVault.ts'
import { readManifest } from './readArchive.ts'
import { readPages } from './readPages.ts'
import { measure } from './tree.ts'
import { unpackBackup, unpackDatabase } from './unpackBackup.ts'
import { writeArchive } from './writeArchive.ts'
import { writePicture } from './writePicture.ts'

const jobs = {
  claimVault,
  copyWorkspace,
  diagnose,
  expectNothingSaved,
  measure,
  mirrorVault,
  readManifest,
  readPages,
  unpackBackup,
  unpackDatabase,
  writeArchive,
  writePicture,
}

type Jobs = typeof jobs
export type JobName = keyof Jobs
export type Order<Name extends JobName> = Parameters<Jobs[Name]>[0]
export type Outcome<Name extends JobName> = Awaited<ReturnType<Jobs[Name]>>

interface Call {
  readonly name: JobName
  readonly order: unknown
}

/**
 * Jobs that come often and leave nothing open. Their thread is kept for the next one, since starting it takes longer than
 * the job.
 */
const OFTEN: readonly JobName[] = ['copyWorkspace', 'mirrorVault', 'writePicture']
let waiting: Worker | null = null

type Message =
  { readonly progress: WorkspaceProgress } | { readonly result: unknown } | { readonly error: Failure }

/** An error, of which only the plain fields get from one thread to another. */
interface Failure {
  readonly message: string
  readonly sentence?: string
  readonly code?: string
  readonly syscall?: string
  readonly stack?: string
}

/** Does a job in a thread of its own, which loads this same file. */
export function runInThread(call: Call, report: (progress: WorkspaceProgress) => void): Promise<unknown> {
  return new Promise((resolve, reject) => {
    const thread = threadFor(call)
    thread.on('message', (message: Message) => {
      if ('progress' in message) return report(message.progress)
      dismiss(thread, call)
      if ('error' in message) reject(asError(message.error))
      else resolve(message.result)
    })
    thread.on('error', reject)
    thread.on('exit', () => reject(new Error(`The thread for ${call.name} ended early.`)))
    thread.postMessage(call, handedOver(call))
  })
}

/** The pixels of a large screen aren't copied once more, for which a window would have to wait. */
function handedOver({ name, order }: Call): ArrayBuffer[] {
  if (name !== 'writePicture') return []
  const { buffer } = (order as Order<'writePicture'>).data
  return buffer instanceof ArrayBuffer && !isMarkedAsUntransferable(buffer) ? [buffer] : []
}

function threadFor({ name }: Call): Worker {
  const idle = OFTEN.includes(name) ? waiting : null
  // Without the options with which the application was started, such as those of a debugger.
  if (!idle) return new Worker(new URL(import.meta.url), { execArgv: [] })
  waiting = null
  idle.removeAllListeners('exit')
  idle.ref()
  return idle
}

function dismiss(thread: Worker, { name }: Call): void {
  // Removes only the listeners from above: the thread has others of its own, without which it doesn't work.
  for (const event of ['message', 'error', 'exit']) thread.removeAllListeners(event)
  if (!OFTEN.includes(name) || waiting) return void thread.terminate()
  waiting = thread
  thread.unref()
  thread.on('exit', () => {
    waiting = null
  })
}

function asError({ message, sentence, ...others }: Failure): Error {
  const error = sentence === undefined ? new Error(message) : new ExplainedError(message, sentence)
  return Object.assign(error, others)
}

async function serve({ name, order }: Call): Promise<void> {
  const tell = (message: Message) => parentPort?.postMessage(message)
  try {
    const job = jobs[name] as (order: unknown, report: (progress: WorkspaceProgress) => void) => unknown
    tell({ result: await job(order, progress => tell({ progress })) })
  } catch (error) {
    const { message, sentence, code, syscall, stack } = error as Failure
    tell({ error: { message, sentence, code, syscall, stack } })
  }
}

if (!isMainThread) parentPort?.on('message', serve)
