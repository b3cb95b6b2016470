import { failureSentence, isDismissal } from '../../../../../shared/index.ts'
import { createValue } from '../../../../lib/value.ts'

interface Sending {
  /** The requests that are being handed over, the newest last. */
  readonly texts: readonly string[]
  /** The request that the user has sent meanwhile. It waits for them. */
  readonly next: string | null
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
  const { texts, error } = sending.get()
  changeSending({
    texts: texts.toSpliced(texts.indexOf(text), 1),
    error: isDismissal(answer) ? error : (failureSentence(answer) ?? error),
  })
  return answer
}
