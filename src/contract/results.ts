/** The answer of a request that catches its own failure: `error` is a sentence for the user. */
export type OkResult<Fields = unknown, FailureFields = unknown> =
  ({ ok: true } & Fields) | ({ ok: false; error: string } & FailureFields)

/** As `OkResult`, for channels that answer with `success` instead of `ok`. */
export type SuccessResult<Fields = unknown, FailureFields = unknown> =
  ({ success: true } & Fields) | ({ success: false; error: string } & FailureFields)

/** The user has closed a dialog without choosing. Nothing has happened, so there is no error to show. */
export interface Dismissed {
  readonly ok: false
  readonly canceled: true
  readonly error?: undefined
}
