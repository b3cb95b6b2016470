import type { Pushes, Reports, Requests } from '../contract/index.ts'

/**
 * The kinds of members that a bridge has. A member is plain data and names one channel; `install.ts` makes functions of
 * them inside the page.
 */
export type Member =
  | { readonly kind: 'request'; readonly channel: string; readonly pack?: Pack }
  | { readonly kind: 'report'; readonly channel: string; readonly pack?: Pack }
  | { readonly kind: SubscriptionKind; readonly channel: string; readonly note?: string }
  | { readonly kind: 'removal'; readonly channel: string }

export type SubscriptionKind = 'subscription' | 'latest' | 'standing' | 'acknowledged'

/**
 * How arguments are sent: as a record with these fields or, with "record", as the one record that was given, or {} if
 * it is absent.
 */
export type Pack = readonly string[] | 'record'

export interface Table {
  readonly [name: string]: Member | Table
}

type Request<C extends keyof Requests> = { readonly kind: 'request'; readonly channel: C }
type Report<C extends keyof Reports> = { readonly kind: 'report'; readonly channel: C }
type Packed<M, Names extends readonly string[]> = M & { readonly pack: Names }
type Subscription<K extends SubscriptionKind, C extends keyof Pushes> = {
  readonly kind: K
  readonly channel: C
}
type Removal<C extends keyof Pushes> = { readonly kind: 'removal'; readonly channel: C }

/** The names of the fields in the only parameter of a channel. */
type FieldsOf<Signature extends (...args: never[]) => unknown> = readonly (keyof Parameters<Signature>[0] &
  string)[]

/** Asks the main process, and returns a promise. */
export const request = <C extends keyof Requests>(channel: C): Request<C> => ({ kind: 'request', channel })

/** As `request`, but the page's arguments travel as one record with these fields. */
export const packedRequest = <C extends keyof Requests, const N extends FieldsOf<Requests[C]>>(
  channel: C,
  ...pack: N
): Packed<Request<C>, N> => ({ kind: 'request', channel, pack })

/** As `request` with one record, which is empty when the page passes none. */
export const requestWithOptions = <C extends keyof Requests>(
  channel: C,
): Request<C> & { readonly pack: 'record' } => ({
  kind: 'request',
  channel,
  pack: 'record',
})

/** Tells the main process something, without an answer. */
export const report = <C extends keyof Reports>(channel: C): Report<C> => ({ kind: 'report', channel })

/** As `report`, but the page's arguments travel as one record with these fields. */
export const packedReport = <C extends keyof Reports, const N extends FieldsOf<Reports[C]>>(
  channel: C,
  ...pack: N
): Packed<Report<C>, N> => ({ kind: 'report', channel, pack })

/** Adds a listener, and returns the function that removes it. */
export const subscription = <C extends keyof Pushes>(channel: C): Subscription<'subscription', C> => ({
  kind: 'subscription',
  channel,
})

/** Replaces all listeners that this page has on the channel. `note` is written to the page's console each time. */
export const latest = <C extends keyof Pushes>(channel: C, note?: string): Subscription<'latest', C> => ({
  kind: 'latest',
  channel,
  ...(note && { note }),
})

/** Adds a listener that stays for as long as the page is open, unless a `removal` member removes it. */
export const standing = <C extends keyof Pushes>(channel: C): Subscription<'standing', C> => ({
  kind: 'standing',
  channel,
})

/** As `subscription`, but the main process is told when the page's callback has returned. */
export const acknowledged = <C extends keyof Pushes>(channel: C): Subscription<'acknowledged', C> => ({
  kind: 'acknowledged',
  channel,
})

/** Removes the listener that a `standing` member added for the same callback. */
export const removal = <C extends keyof Pushes>(channel: C): Removal<C> => ({ kind: 'removal', channel })

/** What the page sees of a table: functions with the channels' own signatures. */
export type Installed<T> = {
  readonly [K in keyof T]: T[K] extends { readonly kind: string; readonly channel: string }
    ? Call<T[K]>
    : Installed<T[K]>
}

type Call<M> = M extends { kind: 'request'; channel: infer C extends keyof Requests }
  ? (...args: PageArguments<M, Parameters<Requests[C]>>) => Promise<Awaited<ReturnType<Requests[C]>>>
  : M extends { kind: 'report'; channel: infer C extends keyof Reports }
    ? (...args: PageArguments<M, Parameters<Reports[C]>>) => void
    : M extends { kind: 'subscription' | 'acknowledged'; channel: infer C extends keyof Pushes }
      ? (callback: (...payload: Parameters<Pushes[C]>) => void) => () => void
      : M extends { channel: infer C extends keyof Pushes }
        ? (callback: (...payload: Parameters<Pushes[C]>) => void) => void
        : never

type PageArguments<M, A extends unknown[]> = M extends { pack: 'record' }
  ? Partial<A>
  : M extends { pack: infer N extends readonly string[] }
    ? { -readonly [I in keyof N]: A[0][N[I] & keyof A[0]] }
    : A
