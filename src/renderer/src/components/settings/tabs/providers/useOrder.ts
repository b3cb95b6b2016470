/*
 * Sorts the providers for display, stores that order once if none was set, and offers a move that
 * shows its result before it is stored.
 */
import { useEffect } from 'react'
import { useAction } from '../../../../../shared/index.ts'
import { useRecords } from '../../../records/useRecords.ts'
import { areRanked, idsOf, moved, providersInOrder } from './order.ts'

/** The providers in their order, and a function to change it. */
export function useOrder() {
  const { providers } = useRecords()
  const listed = providers.value ?? []
  const shown = providersInOrder(listed)

  const { run: store, error } = useAction(async (ids: readonly string[]) => {
    try {
      return await window.tavik.providers.reorder(ids)
    } finally {
      // Runs after a failure, too, so that the stored order replaces the one shown early.
      await providers.again()
    }
  })

  const settled = areRanked(listed) || idsOf(shown).join() === idsOf(listed).join()
  // A string, because the effect compares by identity and a new array at each render would store
  // again and again.
  const unsettled = settled ? '' : idsOf(shown).join()
  useEffect(() => {
    if (unsettled) void store(unsettled.split(','))
  }, [unsettled, store])

  function move(id: string, to: number) {
    const from = shown.findIndex(provider => provider.id === id)
    if (from < 0 || to === from || to < 0 || to >= shown.length) return
    const next = moved(shown, id, to).map((provider, rank) => ({ ...provider, rank }))
    providers.replace(next)
    return store(idsOf(next))
  }

  return { shown, move, error: error && `The order was not stored. ${error}` }
}
