import type { Requests } from '../../../contract/index.ts'
import { type Answer, type Channel, type Failures, type Handler, handleOr } from './requests.ts'

/** Serves a channel that answers a failure with `{ ok: false, error }`. The handler may leave out `ok: true`. */
export function handleOk<C extends ChannelFailing<{ ok: false; error: string }>>(
  channel: C,
  handler: Handlers<'ok'>[NoInfer<C>],
): void {
  handleOutcome('ok', channel, handler)
}

/** As `handleOk`, for the channels whose key is `success`. */
export function handleSuccess<C extends ChannelFailing<{ success: false; error: string }>>(
  channel: C,
  handler: Handlers<'success'>[NoInfer<C>],
): void {
  handleOutcome('success', channel, handler)
}

/** The channels that can answer this failure. */
type ChannelFailing<Failure> = { [C in Channel]: Failure extends Answer<C> ? C : never }[Channel]

type Handlers<Key extends string> = {
  [C in Channel]: (
    ...args: Parameters<Requests[C]>
  ) => Outcome<Answer<C>, Key> | Promise<Outcome<Answer<C>, Key>>
}

type Outcome<Full, Key extends string> = Full | Details<Full, Key>

/** What a success says besides its key. */
type Details<Full, Key extends string> =
  // biome-ignore lint/suspicious/noConfusingVoidType: where that is nothing, a handler without an answer will do
  Full extends Record<Key, true> ? (keyof Full extends Key ? void : Omit<Full, Key>) : never

function handleOutcome<C extends Channel>(
  key: 'ok' | 'success',
  channel: C,
  handler: (...args: Parameters<Requests[C]>) => unknown,
): void {
  const failed = (error: string) => ({ [key]: false, error })
  const served = async (...args: Parameters<Requests[C]>) => {
    const details = (await handler(...args)) as object | undefined
    return { [key]: true, ...details }
  }
  handleOr(channel, failed as Failures[C], served as Handler<C>)
}
