// biome-ignore-all lint/suspicious/noTemplateCurlyInString: placeholders are what is tested
import { expect, test } from 'vitest'
import { fillDeep, fillStr } from './fill.ts'
import { AUTO_DESCRIPTORS } from './generatedRows.ts'
import { ORDER } from './order.ts'
import { DESCRIPTORS, getDescriptor, listDescriptors, merge } from './registry.ts'
import type { CapabilityDescriptor, DescriptorStep } from './types.ts'

/**
 * Serialising the whole value finds names at any depth, object keys included: { x: '${x}', y:
 * ['${id}', 2] } gives ['x', 'id']. An undefined value becomes null first, because
 * JSON.stringify(undefined) gives no text to search.
 */
const placeholders = (value: unknown) =>
  [...JSON.stringify(value ?? null).matchAll(/\$\{(\w+)\}/g)].map(match => match[1] as string)

const repeated = (names: readonly string[]) => names.filter((name, index) => names.indexOf(name) !== index)

/** What is wrong with a row, in words. */
function faults({ steps, params, gate, read, emit, ...row }: CapabilityDescriptor): string[] {
  const found: string[] = []
  // Collects a fault instead of throwing, so one run reports every broken rule of every row.
  const rule = (holds: boolean, fault: string) => holds || found.push(`${row.id}: ${fault}`)
  const required = new Set(params.filter(param => param.required).map(param => param.name))
  const given = new Set(params.map(param => param.name))

  // Compares two booleans, so a row with both steps and an executor fails, and so does a row with
  // neither.
  rule((steps.length === 0) === (emit !== undefined), 'has to have either steps or an executor')
  rule(repeated(params.map(param => param.name)).length === 0, 'declares a parameter twice')

  const used = new Set<string>()
  for (const [index, step] of steps.entries()) {
    const where = step.controlId
    const last = index === steps.length - 1
    const filledIn = [...placeholders(step.controlId), ...placeholders(step.inputLiteral)]
    // fillStr throws on a missing value, so a placeholder may name only a required parameter.
    for (const name of filledIn)
      rule(required.has(name), `${where} needs ${name}, which a call may leave out`)
    for (const name of [step.inputParam, step.optionalIfMissing]) {
      if (name) rule(given.has(name), `${where} uses ${name}, which is no parameter`)
    }
    // An optional input is accepted only if the step names that same parameter in
    // optionalIfMissing.
    if (step.inputParam && !required.has(step.inputParam)) {
      rule(step.optionalIfMissing === step.inputParam, `${where} would be driven without its input`)
    }
    // A parameter named only in optionalIfMissing doesn't count as used.
    for (const name of [...filledIn, step.inputParam ?? '']) used.add(name)

    // Compared with undefined, so that a literal such as false still counts as an input.
    const input = step.inputParam !== undefined || step.inputLiteral !== undefined
    rule(!(read && input && !step.handoff), `reads, yet gives ${where} an input`)
    rule(!step.handoff || last, `goes on after it left ${where} to the user`)
    if (last) {
      rule(gate !== 'destructive' || step.handoff === true, 'destroys without the user')
      rule(step.handoff === true || step.checkpoint !== undefined, 'ends without a picture of its result')
    }
  }
  if (!emit) for (const name of given) rule(used.has(name), `asks for ${name} and never uses it`)
  return found
}

test('every row of the catalogue keeps its rules', () => {
  expect(listDescriptors().flatMap(faults)).toEqual([])
  // Each list is checked by itself, since merging by id would hide a duplicate. The same id in
  // both lists is allowed: the written row then replaces the generated one.
  expect(repeated(DESCRIPTORS.map(row => row.id))).toEqual([])
  expect(repeated(AUTO_DESCRIPTORS.map(row => row.id))).toEqual([])
})

test('the order names every row written by hand, and no other', () => {
  expect(DESCRIPTORS.map(row => row.id)).toEqual(ORDER)
})

test('the chief has no way to speak, or to decide unasked, in the user’s name', () => {
  const driven = listDescriptors().flatMap(row => row.steps.map(step => step.controlId))
  expect(driven).not.toContain('chief.send')
  expect(driven).not.toContain('chief.input')

  // Anchored at the start only: 'trustProposal.' covers every control below that prefix, and
  // 'cuTask.approve' also covers longer ids that begin with it.
  const decisions =
    /^(cuTask\.approve|trustProposal\.|curriculumGate\.ratify|failureChoice\.|spotCheck\.submit|skillAcq\.install|workflows\.waiting\.)/
  // Cancelling a run isn't an agreement, so the chief may do that.
  const isDecision = ({ controlId, handoff, inputLiteral }: DescriptorStep) =>
    !handoff && decisions.test(controlId) && JSON.stringify(inputLiteral) !== '{"answer":"cancel"}'
  // Rows with another gate are passed over, and so are steps handed to the user. The cancel
  // exception compares the exact JSON, so a literal with one more key counts as a decision again.
  const unasked = listDescriptors().filter(row => row.gate === 'none' && row.steps.some(isDecision))
  expect(unasked.map(row => row.id)).toEqual([])
})

test('a row written by hand takes over a generated one, at its place', () => {
  const row = (id: string, title: string) => ({
    ...(getDescriptor('teach.source') as CapabilityDescriptor),
    id,
    title,
  })
  const merged = merge(
    [row('a', 'generated'), row('b', 'generated')],
    [row('c', 'written'), row('a', 'written')],
  )
  expect([...merged.values()].map(({ id, title }) => `${id} ${title}`)).toEqual([
    'a written',
    'b generated',
    'c written',
  ])
})

test('placeholders are filled as text', () => {
  // '$&' would be expanded if it were passed to replace as a plain string, and '${x}' would be
  // filled again in a second pass. Both have to come out as they are. Empty text and false count
  // as given; only null and undefined are missing.
  const params = { id: '$& ${x}', x: 1.5, empty: '', on: false, gone: null }
  expect(fillStr('a.${id}.${x}.${empty}.${on}', params, 'it')).toBe('a.$& ${x}.1.5..false')
  expect(() => fillStr('a.${gone}', params, "control id 'a.${gone}'")).toThrow(
    "control id 'a.${gone}' needs param 'gone'",
  )

  const literal = { move: { x: '${x}', y: ['${id}', 2] }, select: true }
  // The number 1.5 arrives as the text '1.5', while the literal's own 2 and true keep their types.
  expect(fillDeep(literal, params, 'it')).toEqual({ move: { x: '1.5', y: ['$& ${x}', 2] }, select: true })
  // Filling has to build a new value, because a row's literal is used again by the next call.
  expect(literal.move.x).toBe('${x}')
})
