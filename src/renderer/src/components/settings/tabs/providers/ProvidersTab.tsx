/*
 * Draws the provider list and joins what its rows need: useOrder gives the sorted providers and
 * the move, useTests the test states, and this component holds the drag. Arrow keys and drops end
 * in the same move, which takes a provider's id and an index that begins with 0.
 */
import { useEffect, useState } from 'react'
import { ErrorLine } from '../../../../../shared/ErrorLine.tsx'
import { useRecords } from '../../../records/useRecords.ts'
import { AddProvider } from './AddProvider.tsx'
import { ProviderRow } from './ProviderRow.tsx'
import { useOrder } from './useOrder.ts'
import { useTests } from './useTests.ts'

/** The model providers in the order in which they are tried. */
export function ProvidersTab() {
  const { providers } = useRecords()
  const { shown, move, error } = useOrder()
  const tests = useTests()
  const { again } = providers
  // Reads the providers again, since work or a test may have shown which ones still answer.
  useEffect(() => void again(), [again])
  const test = async (id: string) => {
    // Awaited first, so that the reading below includes what the test has changed in the records.
    const outcome = await tests.test(id)
    void again()
    return outcome
  }
  const [dragged, setDragged] = useState<string | null>(null)
  const [target, setTarget] = useState<string | null>(null)

  const endDrag = () => {
    setDragged(null)
    setTarget(null)
  }
  const drop = (index: number) => {
    endDrag()
    // dragged still has its value here, as endDrag only sets the state for the next render. It is
    // null if something other than a row was dropped.
    if (dragged) void move(dragged, index)
  }

  return (
    <>
      <ErrorLine>{error ?? providers.error}</ErrorLine>
      {providers.value && shown.length === 0 && (
        <p className="empty">No provider yet. Agents need one to work.</p>
      )}
      <ol className="plain">
        {shown.map((provider, index) => (
          <ProviderRow
            key={provider.id}
            provider={provider}
            position={index + 1}
            count={shown.length}
            test={tests.testOf(provider.id)}
            onTest={() => test(provider.id)}
            onMove={by => move(provider.id, index + by)}
            dragged={dragged === provider.id}
            target={target === provider.id && dragged !== provider.id}
            onDragStart={() => setDragged(provider.id)}
            onDragEnd={endDrag}
            onDragOver={event => {
              if (!dragged) return
              // Browsers allow a drop only where dragover is prevented. Things dragged in from
              // elsewhere have returned above and are refused.
              event.preventDefault()
              setTarget(provider.id)
            }}
            onDrop={event => {
              event.preventDefault()
              drop(index)
            }}
          />
        ))}
      </ol>
      <AddProvider count={providers.value?.length} onAdded={test} />
    </>
  )
}
