import type { ProviderFault } from '../../../../../../contract/index.ts'
import { faultOf } from '../../../providers/draft.ts'
import { useKept } from '../../kept.tsx'

const SHOWN_MS = 3000

export interface ProviderTestState {
  readonly state: 'idle' | 'testing' | 'ok' | 'fail'
  /** Why the last test failed. It stays until the next one. */
  readonly error: string | null
  readonly reason?: ProviderFault
}

const untested: ProviderTestState = { state: 'idle', error: null }

/** The tests of providers, running and ended. */
export function useTests() {
  const [tests, setTests] = useKept<Readonly<Record<string, ProviderTestState>>>('providers.tests', {})

  async function test(id: string) {
    setTests(last => ({ ...last, [id]: { state: 'testing', error: null } }))
    const fault = await faultOf(id)
    const outcome: ProviderTestState = fault ? { state: 'fail', ...fault } : { state: 'ok', error: null }
    setTests(last => ({ ...last, [id]: outcome }))
    // Another test may have begun in the meantime.
    setTimeout(
      () =>
        setTests(last => (last[id] === outcome ? { ...last, [id]: { ...outcome, state: 'idle' } } : last)),
      SHOWN_MS,
    )
    return fault ? { ok: false as const, error: fault.error } : undefined
  }

  return { test, testOf: (id: string) => tests[id] ?? untested }
}
