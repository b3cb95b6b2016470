import type { ProviderFault } from '../../../../../../contract/index.ts'
import { faultOfProvider } from '../../../providers/draft.ts'
import { useKept } from '../../kept.tsx'

const SHOWN_MS = 3000

export interface ProviderTestState {
  readonly state: 'idle' | 'testing' | 'ok' | 'fail'
  /** Why the last test has failed. It is kept until the next test. */
  readonly error: string | null
  readonly reason?: ProviderFault
}

const untested: ProviderTestState = { state: 'idle', error: null }

/** Tests providers, and keeps the results. */
export function useTests() {
  const [tests, setTests] = useKept<Readonly<Record<string, ProviderTestState>>>('providers.tests', {})

  async function test(id: string) {
    const testing: ProviderTestState = { state: 'testing', error: null }
    setTests(last => ({ ...last, [id]: testing }))
    const fault = await faultOfProvider(id)
    const outcome: ProviderTestState = fault ? { state: 'fail', ...fault } : { state: 'ok', error: null }
    // If another test has begun meanwhile, such as of a new address, its state stays.
    const follow = (before: ProviderTestState, next: ProviderTestState) =>
      setTests(last => (last[id] === before ? { ...last, [id]: next } : last))
    follow(testing, outcome)
    setTimeout(() => follow(outcome, { ...outcome, state: 'idle' }), SHOWN_MS)
    return fault ? { ok: false as const, error: fault.error } : undefined
  }

  return { test, testOf: (id: string) => tests[id] ?? untested }
}
