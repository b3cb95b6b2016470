// biome-ignore-all lint/suspicious/noTemplateCurlyInString: placeholders are what is tested
import { expect, test } from 'vitest'
import {
  type CapabilityDescriptor,
  type DescriptorStep,
  getDescriptor,
  listDescriptors,
} from '../catalogue/index.ts'
import { compileFlow } from './compile.ts'

const row = (steps: readonly DescriptorStep[], more: Partial<CapabilityDescriptor> = {}) =>
  ({ id: 'lamp.light', params: [], steps, ...more }) as unknown as CapabilityDescriptor

test('every row that is played on screen compiles, with and without what may be left out', () => {
  for (const descriptor of listDescriptors().filter(({ emit }) => !emit)) {
    for (const params of [descriptor.params, descriptor.params.filter(param => param.required)]) {
      const given = Object.fromEntries(params.map(param => [param.name, param.enum?.[0] ?? 'given']))
      const { steps } = compileFlow(descriptor, given)
      expect(steps.length, descriptor.id).toBeGreaterThan(0)
      expect(JSON.stringify(steps)).not.toContain('${')
    }
  }
})

test('a call becomes steps that carry what it gave, without those that it gave nothing for', () => {
  const dispatch = getDescriptor('task.dispatch') as CapabilityDescriptor
  const inputs = (params: object) =>
    compileFlow(dispatch, params as Record<string, unknown>).steps.flatMap(step => step.input ?? [])
  expect(inputs({ request: 'Draw', agent: '' })).toEqual(['Draw'])
  expect(inputs({ request: 'Draw', agent: 'a-1', outputType: 'image' })).toEqual(['a-1', 'image', 'Draw'])
})

test('what only the user may press is led up to and never pressed', () => {
  for (const controlId of ['settings.toggle', 'governance.cuGrant.revoke.g-1', 'chief.send']) {
    expect(() => compileFlow(row([{ controlId }]), {})).toThrow(`only the user may press '${controlId}'`)
    expect(compileFlow(row([{ controlId, handoff: true }]), {}).steps).toEqual([{ controlId, handoff: true }])
  }
  const filled = row([{ controlId: 'settings.${which}' }])
  expect(() => compileFlow(filled, { which: 'cycle-pause' })).toThrow('only the user')
  expect(() => compileFlow(filled, { which: 'x'.repeat(1_000_000) })).toThrow(/^.{1,100}$/)
  expect(compileFlow(filled, { which: 'toggle-show' }).steps).toHaveLength(1)
})

test('a read never types, unless it reads back what it typed', () => {
  const steps = [{ controlId: 'lamp.search', inputParam: 'query' }]
  expect(() => compileFlow(row(steps, { read: true }), { query: 'red' })).toThrow(
    "read capability 'lamp.light' has an input step 'lamp.search' — reads navigate-and-read only",
  )
  expect(compileFlow(row(steps, { readsBack: true }), { query: 'red' }).read).toBe(true)
})
