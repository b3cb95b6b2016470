import { isMainThread, parentPort, Worker, workerData } from 'node:worker_threads'
import type { WorkspaceProgress } from '../../contract/index.ts'
import { ExplainedError } from '../errors/index.ts'
import { copyWorkspace } from './copyWorkspace.ts'
import { diagnose } from './diagnose.ts'
import { claimVault } from './mirror/claimVault.ts'
import { mirrorVault } from './mirror/mirrorVault.ts'
import { readManifest } from './readArchive.ts'
import { measure } from './tree.ts'
import { unpackBackup } from './unpackBackup.ts'
import { writeArchive } from './writeArchive.ts'

const jobs = {
  claimVault,
  copyWorkspace,
  diagnose,
  measure,
  mirrorVault,
  readManifest,
  unpackBackup,
  writeArchive,
}

type Jobs = typeof jobs
export type JobName = keyof Jobs
export type Order<Name extends JobName> = Parameters<Jobs[Name]>[0]
export type Outcome<Name extends JobName> = Awaited<ReturnType<Jobs[Name]>>

interface Call {
  readonly name: JobName
  readonly order: unknown
}

type Message =
  { readonly progress: WorkspaceProgress } | { readonly result: unknown } | { readonly error: Failure }

/** An error, of which only the plain fields get from one thread to another. */
interface Failure {
  readonly message: string
  readonly sentence?: string
  readonly code?: string
  readonly stack?: string
}

/** Does a job in a thread of its own, which loads this same file. */
export function runInThread(call: Call, report: (progress: WorkspaceProgress) => void): Promise<unknown> {
  return new Promise((resolve, reject) => {
    // What the process itself was started with is none of the thread's business.
    const thread = new Worker(new URL(import.meta.url), { workerData: call, execArgv: [] })
    thread.on('message', (message: Message) => {
      if ('progress' in message) report(message.progress)
      else if ('error' in message) reject(asError(message.error))
      else resolve(message.result)
    })
    thread.on('error', reject)
    thread.on('exit', () => reject(new Error(`The thread for ${call.name} ended early.`)))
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
    const { message, sentence, code, stack } = error as Failure
    tell({ error: { message, sentence, code, stack } })
  }
  process.exit()
}

if (!isMainThread) void serve(workerData)
