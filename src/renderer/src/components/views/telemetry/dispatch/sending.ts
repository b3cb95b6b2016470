import { failureSentence, isDismissal } from '../../../../../shared/index.ts'
import { createValue } from '../../../../lib/value.ts'

interface Sending {
  /** The requests that are being handed over, the newest last. */
  readonly texts: readonly string[]
  /** The request that the user has sent meanwhile. It waits for them, whatever view is shown by then. */
  readonly next: { readonly text: string; follow(): unknown } | null
  /** Why the last one that failed wasn't accepted. */
  readonly error: string | null
}

/** To hand a request over can take half a minute, and the user may look at another view meanwhile. */
export const sending = createValue<Sending>({ texts: [], next: null, error: null })

export const changeSending = (part: Partial<Sending>): void => sending.set({ ...sending.get(), ...part })

/** Notes a request for as long as it is being handed over, and why it wasn't accepted. */
export async function whileOnItsWay<T>(text: string, handOver: () => Promise<T>) {
  changeSending({ texts: [...sending.get().texts, text], error: null })
  const answer = await handOver()
  const { texts, next, error: before } = sending.get()
  const left = texts.toSpliced(texts.indexOf(text), 1)
  const error = isDismissal(answer) ? before : (failureSentence(answer) ?? before)
  const isNextsTurn = left.length === 0
  sending.set({ texts: left, next: isNextsTurn ? null : next, error })
  if (isNextsTurn && !error) next?.follow()
  return answer
}
