/*
 * Exercises the store of unsaved step changes through useEdits: who may change a step, what counts
 * as a change, and what saving removes. The tests share that store, so each works on a step id of
 * its own.
 */
import { act } from 'react'
import { expect, test } from 'vitest'
import { asDriver } from '../../../../../shared/index.ts'
import { renderHook } from '../../../../../shared/testing.tsx'
import { begunSteps, forgetSteps, isUnsaved, refusalFor, useEdits } from './edits.ts'

test('the chief changes only steps that the user is not changing', async () => {
  // No stored values are given, so whatever is written counts as a change. The first edit outside
  // asDriver makes the step the user's.
  const edits = await renderHook(useEdits<{ name: string }>, 'two')
  const byChief = (name: string) => act(async () => asDriver(() => edits.now().edit({ name })))
  await byChief('Sort')
  expect([edits.now().edits, refusalFor('two')]).toEqual([{ name: 'Sort' }, undefined])
  await act(async () => void edits.now().edit({ name: 'Sort b' }))
  expect(await byChief('File')).toMatchObject({ ok: false })
  expect([edits.now().edits, refusalFor('two')]).toMatchObject([{ name: 'Sort b' }, { ok: false }])
})

// Typing 'Sor' and then 'Sort' ends at the stored value, so the entry goes. The JSON round trip
// stands for the restart.
test('what is written again as it was is no change, and the user’s changes come back after a restart', async () => {
  const stored = { name: 'Sort', instruction: 'By date' }
  const { now } = await renderHook((id: string) => useEdits<typeof stored>(id, stored), 'three')
  for (const name of ['Sor', 'Sort']) await act(async () => void now().edit({ name }))
  expect(isUnsaved('three')).toBe(false)
  await act(async () => void now().edit({ name: 'File' }))
  const kept = JSON.parse(JSON.stringify(begunSteps.now()))
  await act(async () => forgetSteps(['three']))
  await act(async () => begunSteps.resume(kept))
  expect([now().edits, refusalFor('three')]).toMatchObject([{ name: 'File' }, { ok: false }])
})

// The first forget belongs to the render before the instruction was written. That edit put a new
// object in the store, so this forget no longer finds the one it knows and removes nothing; the
// fresh one from now() does.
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
