import { BrowserWindow, ipcMain } from 'electron'
import type { Requests } from '../../contract/index.ts'
import { forUser } from '../errors/index.ts'
import { isOwnPage } from './senders.ts'

export type Channel = keyof Requests
export type Answer<C extends Channel> = Awaited<ReturnType<Requests[C]>>
/** A page can send more than its channel takes. So a handler may take more only if anything will do for it. */
export type Sent<C extends Channel> = [...Parameters<Requests[C]>, ...more: unknown[]]
type Handlers = { [C in Channel]: (...args: Sent<C>) => Answer<C> | Promise<Answer<C>> }
export type Handler<C extends Channel> = Handlers[C]
export type Failures = { [C in Channel]: (sentence: string) => Answer<C> }

const channels: string[] = []

/** The names of all channels that have a handler. */
export const registeredChannels = (): string[] => [...channels]

/** Serves a channel and knows the asking page's window, which is null once it is gone. */
export function handleWithWindow<C extends Channel>(
  channel: C,
  handler: (window: BrowserWindow | null, ...args: Sent<C>) => Answer<C> | Promise<Answer<C>>,
): void {
  ipcMain.handle(channel, async (event, ...args) => {
    if (!isOwnPage(event)) throw new Error('Only the application’s own pages are answered.')
    try {
      return await handler(BrowserWindow.fromWebContents(event.sender), ...(args as Sent<C>))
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

/** Serves a channel whose failure is an answer of its own, such as having nothing to return. */
export function handleOr<C extends Channel>(
  channel: C,
  failed: Failures[NoInfer<C>],
  handler: Handler<NoInfer<C>>,
): void {
  handle(channel, (async (...args: Sent<C>) => {
    try {
      return await handler(...args)
    } catch (error) {
      return failed(forUser(error, channel))
    }
  }) as Handler<C>)
}
