/*
 * Renders the window buttons against a fake bridge whose answer and push the test sets off itself,
 * so it can choose which comes first.
 */
import { act } from 'react'
import { beforeEach, expect, test, vi } from 'vitest'
import { getControl, listControls } from '../controls/registry.ts'
import { render } from '../testing.tsx'
import { WindowControls } from './WindowControls.tsx'

let maximizedChanged: (maximized: boolean) => void
let answer: (maximized: boolean) => void
const unsubscribe = vi.fn()

beforeEach(() => {
  // Stays open until a test calls `answer`, like a main process that is slow to reply.
  const asked = new Promise<boolean>(resolve => {
    answer = resolve
  })
  const onMaximizedChanged = vi.fn(callback => {
    maximizedChanged = callback
    return unsubscribe
  })
  vi.stubGlobal('tavik', { window: { isMaximized: () => asked, onMaximizedChanged } })
})

test('follows the window, whose push is newer than the first answer', async () => {
  const { rerender } = await render(<WindowControls platform="win32" textColor="white" />)
  expect(listControls().map(({ id }) => id)).toEqual([
    'titlebar.minimize',
    'titlebar.maximizeToggle',
    'titlebar.close',
  ])
  // The push says maximized, and the older answer, which arrives after it, says not. The label
  // must stay with the push.
  await act(async () => maximizedChanged(true))
  await act(async () => answer(false))
  expect(getControl('titlebar.maximizeToggle')?.label).toBe('Restore window')

  // On macOS the buttons disappear: the subscription has to end exactly once, and no control may
  // stay registered.
  await rerender(<WindowControls platform="darwin" textColor="white" />)
  expect(unsubscribe).toHaveBeenCalledTimes(1)
  expect(listControls()).toEqual([])
})
