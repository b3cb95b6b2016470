import { EventEmitter } from 'node:events'
import { setTimeout as sleep } from 'node:timers/promises'
import type { IpcMain, IpcMainInvokeEvent } from 'electron'
import { createEvent } from './event.ts'
import type { Document, IpcMessage } from './window/preload.ts'
import type { WebContents } from './window/web-contents.ts'

type Handler = Parameters<IpcMain['handle']>[1]

const handlers = new Map<string, Handler>()

const requests: Pick<IpcMain, 'handle'> = {
  handle(channel, handler) {
    if (handlers.has(channel)) throw new Error(`Attempted to register a second handler for '${channel}'`)
    if (typeof handler !== 'function') {
      throw new TypeError(`Expected handler to be a function, but found type '${typeof handler}'`)
    }
    handlers.set(channel, handler)
  },
}

export const ipcMain = Object.assign(new EventEmitter(), requests)

let standstills = 0
let goesOn = Promise.resolve()

/**
 * Leaves pages without an answer for a while. On macOS, Electron's whole main process stands still while some boxes are
 * open; here, only pages notice.
 */
export function standStill(until: Promise<unknown>): void {
  standstills++
  const end = () => void standstills--
  goesOn = Promise.all([goesOn, until.then(end, end)]).then(() => {})
}

/** Hands what a page sent to the listeners or the handler of its channel. */
export function receive(sender: WebContents, document: Document, message: IpcMessage): void {
  if (standstills > 0) void goesOn.then(() => deliver(sender, document, message))
  else deliver(sender, document, message)
}

function deliver(sender: WebContents, document: Document, message: IpcMessage): void {
  const [kind, channel, args, id] = message
  const event = createEvent({ sender, senderFrame: sender.mainFrame }) as unknown as IpcMainInvokeEvent
  if (kind === 'send') ipcMain.emit(channel, event, ...args)
  else void answer(event, channel, args, reply => document.post('answer', id, reply))
}

/** A delay for tests, so that they can see what a page does on a slow machine. */
const answerDelay = Number(process.env.DUVEVOV_ANSWER_DELAY ?? 0)

type Reply = { readonly result: unknown } | { readonly error: string }

/** Sends the result of a handler to the page. If it can't be sent, that counts as a failure of the handler. */
async function answer(
  event: IpcMainInvokeEvent,
  channel: string,
  args: readonly unknown[],
  reply: (reply: Reply) => void,
): Promise<void> {
  try {
    const handler = handlers.get(channel)
    if (!handler) throw new Error(`No handler registered for '${channel}'`)
    const result = await handler(event, ...args)
    if (answerDelay) await sleep(answerDelay)
    reply({ result })
  } catch (error) {
    console.error(`Error occurred in handler for '${channel}':`, error)
    reply({ error: String(error) })
  }
}
