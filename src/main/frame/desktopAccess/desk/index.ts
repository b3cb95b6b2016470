import type { ChildProcess } from 'node:child_process'
import { ExplainedError } from '../../errors/index.ts'
import type { JobName, Order, Outcome, Reply } from './program.ts'

export type { PointerButton } from './program.ts'

interface Waiting {
  readonly done: (result: unknown) => void
  readonly failed: (error: Error) => void
}

interface Desk {
  readonly child: ChildProcess
  readonly waiting: Map<number, Waiting>
  /**
   * The last text that the process has written. The library for the display names its reason there before it ends the
   * process.
   */
  said: string
}

const TIMEOUT_MS = 15_000
const PER_LETTER_MS = 50

let last = 0
let desk: Promise<Desk> | undefined
let whyMissing: string | undefined

/**
 * Has something done with pointer, keys or a picture of the screen, in the process that has loaded the library for
 * them.
 */
export async function atDesk<Name extends JobName>(
  name: Name,
  order: Order<Name>,
  signal?: AbortSignal,
): Promise<Outcome<Name>> {
  if (whyMissing) throw new ExplainedError(whyMissing)
  desk ??= open()
  const { child, waiting } = await desk
  signal?.throwIfAborted()
  const id = ++last
  const stop = () => child.connected && child.send({ stop: id })
  const letters = name === 'type' ? (order as Order<'type'>).text.length : 0
  const late = setTimeout(() => child.kill('SIGKILL'), TIMEOUT_MS + letters * PER_LETTER_MS)
  signal?.addEventListener('abort', stop)
  try {
    return (await new Promise<unknown>((done, failed) => {
      waiting.set(id, { done, failed })
      child.send({ id, name, order })
    })) as Outcome<Name>
  } finally {
    clearTimeout(late)
    signal?.removeEventListener('abort', stop)
    waiting.delete(id)
  }
}

async function open(): Promise<Desk> {
  const { startDesk } = await import('./program.ts')
  const child = startDesk()
  const opened: Desk = { child, waiting: new Map(), said: '' }
  child.stderr?.on('data', piece => {
    opened.said = `${opened.said}${piece}`.slice(-2000)
  })
  child.on('message', (reply: Reply) => {
    const one = opened.waiting.get(reply.id)
    if ('result' in reply) return one?.done(reply.result)
    // If the library can't be loaded now, it never can, so the reason is kept.
    if (reply.isMissing) whyMissing = `robotjs is not available on this system: ${reply.error}`
    one?.failed(new ExplainedError(whyMissing ?? reply.error))
  })
  const gone = () => {
    desk = undefined
    for (const { failed } of opened.waiting.values())
      failed(new ExplainedError(opened.said, whyGone(opened.said)))
  }
  child.on('close', gone)
  child.on('error', gone)
  return opened
}

function whyGone(said: string): string {
  if (said.includes('X Error')) return 'This computer has no such key or place, so this ended there.'
  if (/\bIO error\b/i.test(said)) return 'The display is gone. Whether this was done isn’t known.'
  return 'The desktop didn’t answer, so DuvevOV gave up. Whether this was done isn’t known.'
}
