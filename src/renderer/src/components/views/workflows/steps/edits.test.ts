import { act } from 'react'
import { expect, test } from 'vitest'
import { renderHook } from '../../../../../shared/testing.tsx'
import { useEdits } from './edits.ts'

test('what the user writes while a step is being saved is not lost with what was saved', async () => {
  const { now } = await renderHook(useEdits<{ name: string; instruction: string }>, 'one')
  await act(async () => now().edit({ name: 'Sort' }))
  const { forget } = now()
  await act(async () => now().edit({ instruction: 'By date' }))
  await act(async () => forget())
  expect(now().edits).toMatchObject({ instruction: 'By date' })
  await act(async () => now().forget())
  expect(now().edits).toEqual({})
})
