/*
 * Drives a select through the control registry, inside a view that keeps whatever value the change
 * event reports.
 */
import { act, useState } from 'react'
import { expect, test } from 'vitest'
import { getControl } from '../../../shared/index.ts'
import { render } from '../../../shared/testing.tsx'
import { RegSelect } from './RegSelect.tsx'

const choose = (value: string) => act(async () => getControl('t.select')?.invoke(value))
const state = () => getControl('t.select')?.readState()

function ChoiceView() {
  const [value, setValue] = useState('a')
  return (
    <RegSelect regId="t.select" value={value} onChange={event => setValue(event.target.value)}>
      <option value="a">Alpha</option>
      <option value="b">Beta</option>
    </RegSelect>
  )
}

test('a drop-down given an unknown value shows no choice, as its view then holds none', async () => {
  await render(<ChoiceView />)
  await choose('b')
  expect(state()).toEqual({ value: 'b', label: 'Beta' })
  // After `y` the view already holds an empty value, so `z` brings it no new state; the select
  // must still end without a choice.
  for (const input of ['y', 'z']) {
    await choose(input)
    expect(state()).toEqual({ value: '', label: null })
  }
})
