/** The answer of a request that catches its own failure: `error` is a sentence for the user. */
export type OkResult<Fields = unknown, FailureFields = unknown> =
  ({ ok: true } & Fields) | ({ ok: false; error: string } & FailureFields)

/** As `OkResult`, for the channels whose key is `success`. */
export type SuccessResult<Fields = unknown, FailureFields = unknown> =
  ({ success: true } & Fields) | ({ success: false; error: string } & FailureFields)

/** The user closed a native dialog without choosing: nothing happened, and there is nothing to explain. */
export interface Dismissed {
  readonly ok: false
  readonly canceled: true
  readonly error?: undefined
}
