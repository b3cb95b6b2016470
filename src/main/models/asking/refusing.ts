import type { ProviderRefusal, ProviderTest } from '../../../contract/index.ts'
import { forgetRefusal, noteKeyWorks, noteRefusal, refusalOfProvider } from '../providers/index.ts'
import { failureIn } from './adapters/failures.ts'
import type { ProviderAdapter } from './adapters/index.ts'

/**
 * The same provider. If it refuses its key, or its account has no credit, that is remembered until it answers again.
 */
export function withRefusals(provider: ProviderAdapter, baseUrl?: string | null): ProviderAdapter {
  const { id } = provider
  const select = provider.selectTool

  async function probe(): Promise<ProviderTest> {
    const test = await provider.probe()
    if (test.reason === 'key' || test.reason === 'credit') remember(id, test.reason)
    // Vendors list their models to an account without credit, too: a list proves the key, and not the credit.
    else if (test.available && refusalOfProvider(id)?.fault === 'key') remember(id, 'nothing')
    if (test.available) noteKeyWorks(id, baseUrl)
    return test
  }

  return {
    ...provider,
    probe,
    isAvailable: async () => (await probe()).available,
    async *chat(request, signal) {
      try {
        yield* provider.chat(request, signal)
        noteOutcome(id)
      } catch (error) {
        noteOutcome(id, error)
        throw error
      }
    },
    selectTool:
      select &&
      (async (...asked) => {
        try {
          const choice = await select(...asked)
          noteOutcome(id)
          return choice
        } catch (error) {
          noteOutcome(id, error)
          throw error
        }
      }),
  }
}

/** Why the provider would refuse any other work, too, if that is what has failed. */
export function refusedAll(error: unknown): ProviderRefusal['fault'] | null {
  const fault = failureIn(error)?.fault
  return fault === 'key' || fault === 'credit' ? fault : null
}

/** What became of a request to the provider: an answer, or a failure. */
export const noteOutcome = (id: string, failure?: unknown): void =>
  remember(id, failure === undefined ? 'nothing' : refusedAll(failure))

/** No answer is lost because this can't be stored. */
function remember(id: string, refused: ProviderRefusal['fault'] | 'nothing' | null): void {
  try {
    if (refused === 'nothing') {
      forgetRefusal(id)
      noteKeyWorks(id)
    } else if (refused) noteRefusal(id, refused)
  } catch (error) {
    console.warn('[models] What a provider refuses was not stored:', error)
  }
}
