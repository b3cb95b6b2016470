import { BrowserWindow, ipcMain } from 'electron'
import type { Requests } from '../../contract/index.ts'
import { isOwnPage } from './senders.ts'
import { forUser } from './sentences.ts'

type Channel = keyof Requests
type Answer<C extends Channel> = ReturnType<Requests[C]> | Promise<Awaited<ReturnType<Requests[C]>>>
type Handlers = { [C in Channel]: (...args: Parameters<Requests[C]>) => Answer<C> }
type Handler<C extends Channel> = Handlers[C]

const channels: string[] = []

/** The names of all channels that have a handler. */
export const registeredChannels = (): string[] => [...channels]

/** Serves a channel and knows the asking page's window, which is null once it is gone. */
export function handleWithWindow<C extends Channel>(
  channel: C,
  handler: (window: BrowserWindow | null, ...args: Parameters<Requests[C]>) => Answer<C>,
): void {
  ipcMain.handle(channel, async (event, ...args) => {
    if (!isOwnPage(event)) throw new Error('Only the application’s own pages are answered.')
    try {
      return await handler(BrowserWindow.fromWebContents(event.sender), ...(args as Parameters<Requests[C]>))
    } catch (error) {
      throw new Error(forUser(error, channel))
    }
  })
  channels.push(channel)
}

/** Serves a channel whose failure reaches the page as a failed request with the error's sentence. */
export function handle<C extends Channel>(channel: C, handler: Handler<NoInfer<C>>): void {
  handleWithWindow(channel, (_window, ...args) => handler(...args))
}

/** Serves a reader whose failure looks like having nothing to return. */
export function handleOr<C extends Channel>(
  channel: C,
  empty: () => ReturnType<Requests[C]>,
  handler: Handler<C>,
): void {
  handle(channel, answering(handler, empty))
}

/** Serves a channel whose failure is the answer `{ ok: false, error }`. */
export function handleOk<C extends Answering<{ ok: boolean }>>(
  channel: C,
  handler: Handler<NoInfer<C>>,
): void {
  handle(
    channel,
    answering(handler, error => ({ ok: false, error: forUser(error, channel) })),
  )
}

/** Serves a channel whose failure is the answer `{ success: false, error }`. */
export function handleSuccess<C extends Answering<{ success: boolean }>>(
  channel: C,
  handler: Handler<C>,
): void {
  handle(
    channel,
    answering(handler, error => ({ success: false, error: forUser(error, channel) })),
  )
}

/** The channels whose answer has a certain form. */
type Answering<Form> = { [C in Channel]: Awaited<ReturnType<Requests[C]>> extends Form ? C : never }[Channel]

function answering<C extends Channel>(handler: Handler<C>, failure: (error: unknown) => unknown): Handler<C> {
  return (async (...args: Parameters<Requests[C]>) => {
    try {
      return await handler(...args)
    } catch (error) {
      return failure(error)
    }
  }) as unknown as Handler<C>
}
