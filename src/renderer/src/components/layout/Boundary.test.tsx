/*
 * Makes a child throw inside a `Boundary`, then repairs its data and shows it again through the
 * registered control.
 */
import { act } from 'react'
import { expect, test, vi } from 'vitest'
import { getControl } from '../../../shared/index.ts'
import { render } from '../../../shared/testing.tsx'
import { Boundary } from './Boundary.tsx'

function Part({ record }: { record: { broken: boolean } }) {
  if (record.broken) throw new Error('no such record')
  return <p>Seven lamps</p>
}

test('a part that fails says so, leaves the others alone and can be shown again', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const record = { broken: true }
  const { page } = await render(
    <>
      <p>The rest</p>
      <Boundary part="This view">
        <Part record={record} />
      </Boundary>
    </>,
  )
  expect(page.textContent).toContain('The restThis view can’t be shown')

  // Changing the object draws nothing by itself. The control, whose id turns “This view” into
  // `this-view`, resets the boundary, and `Part` then reads the new value.
  record.broken = false
  await act(async () => getControl('app.show-again.this-view')?.invoke())
  expect(page.textContent).toBe('The restSeven lamps')
})
