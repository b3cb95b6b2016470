import { BrowserWindow, ipcMain } from 'electron'
import type { Requests } from '../../../contract/index.ts'
import { forUser } from '../errors/index.ts'
import { checkedArguments } from './received.ts'
import { isOwnPage } from './senders.ts'

export type Channel = keyof Requests
export type Answer<C extends Channel> = Awaited<ReturnType<Requests[C]>>
type Handlers = { [C in Channel]: (...args: Parameters<Requests[C]>) => Answer<C> | Promise<Answer<C>> }
export type Handler<C extends Channel> = Handlers[C]
export type Failures = { [C in Channel]: (sentence: string) => Answer<C> }

const channels: string[] = []

/** The names of all channels that have a handler. */
export const registeredChannels = (): string[] => [...channels]

/** Serves a channel whose failure reaches the page as a failed request with the error's sentence. */
export function handle<C extends Channel>(channel: C, handler: Handler<NoInfer<C>>): void {
  serve(channel, (_window, ...args) => (handler as Untyped)(...args))
}

/**
 * As `handle`, with the window of the asking page, which is null once it is gone. If `failed` is given, it serves as
 * `handleOr` does.
 */
export function handleWithWindow<C extends Channel>(
  channel: C,
  handler: (window: BrowserWindow | null, ...args: Parameters<Requests[C]>) => Answer<C> | Promise<Answer<C>>,
  failed?: Failures[NoInfer<C>],
): void {
  serve(channel, handler as Untyped, failed)
}

/** Serves a channel that answers a failure with a value of its own, such as an empty list. */
export function handleOr<C extends Channel>(
  channel: C,
  failed: Failures[NoInfer<C>],
  handler: Handler<NoInfer<C>>,
): void {
  serve(channel, (_window, ...args) => (handler as Untyped)(...args), failed)
}

type Untyped = (...args: unknown[]) => unknown

function serve(channel: Channel, handler: Untyped, failed?: (sentence: string) => unknown): void {
  ipcMain.handle(channel, async (event, ...args) => {
    if (!isOwnPage(event)) throw new Error('Only the application’s own pages are answered.')
    try {
      return await handler(BrowserWindow.fromWebContents(event.sender), ...checkedArguments(channel, args))
    } catch (error) {
      const sentence = forUser(error, channel)
      if (failed) return failed(sentence)
      throw new Error(sentence)
    }
  })
  channels.push(channel)
}
