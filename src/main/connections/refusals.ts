import { HttpError, reasonIn } from '../http/index.ts'

/** Carries out an operation of a service's interface; a refusal says which it was, and why. */
export async function carryOut<T>(operation: string, answer: Promise<T>): Promise<T> {
  try {
    return await answer
  } catch (error) {
    if (!(error instanceof HttpError) || error.status === null) throw error
    const { status, body } = error
    throw new HttpError(`${operation} failed: ${reasonOf(error)}`, status, body, { cause: error })
  }
}

/** Why a service has refused, in its own words where they tell the user what to do. */
export function reasonOf({ status, body }: HttpError): string {
  const reason = reasonIn(body)
  if (status === 401) {
    return 'The service no longer accepts the sign-in. Renew the connection under Settings → Connections.'
  }
  if (/insufficient authentication scopes/i.test(reason)) {
    return 'The sign-in doesn’t include this. Sign in again under Settings → Connections, and allow it.'
  }
  return reason || `HTTP ${status}${Number(status) >= 500 ? '. Try again later.' : ''}`
}
