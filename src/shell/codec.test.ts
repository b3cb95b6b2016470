/*
 * Sends values through `encode` and `decode` of the codec that the preload script exports, and
 * compares what arrives with what was sent. One table holds values that must come back strictly
 * equal, a second one values that must be refused. The tests between them look at prototypes,
 * shared identity and class instances.
 */
import { expect, test } from 'vitest'
import { codec } from './window/preload.ts'

const circle: Record<string, unknown> = { name: 'circle' }
circle.self = circle
const shared = { one: 1 }

const survivors: readonly [string, unknown][] = [
  ['nothing', undefined],
  ['an absent member', { absent: undefined, list: [undefined, null] }],
  ['numbers', [Number.NaN, Number.NEGATIVE_INFINITY, -0, 2 ** 60, 12n]],
  ['text with the codec’s own mark', { '~': ['undefined'], text: '{"~":["undefined"]}' }],
  ['a hostile key', JSON.parse('{"__proto__":{"evil":true},"bytes":null}')],
  ['a date, also an invalid one', [new Date(5), new Date(Number.NaN)]],
  ['collections', new Map<unknown, unknown>([[{ key: 1 }, new Set([1, new Date(2)])]])],
  ['bytes', [new Uint8Array([0, 255]), new Uint8Array([9]).buffer, new Float64Array([0.5])]],
  ['an expression', /a"b/gi],
  ['an error with its cause', new TypeError('Broken', { cause: new Error('Why') })],
  ['a circle', circle],
  ['emoji and lone surrogates', '👍\ud800'],
]

test.each(survivors)('%s survives', (_name, value) => {
  // The strict comparison tells `{ absent: undefined }` from `{}` and -0 from 0, which `toEqual`
  // would partly let pass.
  expect(codec.decode(codec.encode(value))).toStrictEqual(value)
})

test('a hostile key changes no prototype', () => {
  const value = codec.decode(codec.encode(JSON.parse('{"__proto__":{"evil":true},"absent":1}'))) as object
  expect(Object.getPrototypeOf(value)).toBe(Object.prototype)
  expect('evil' in value).toBe(false)
})

test('what is shared stays shared, among other values', () => {
  const value = {
    map: new Map([[1, shared]]),
    date: new Date(1),
    again: shared,
    list: [shared, new Error('x')],
  }
  const copy = codec.decode(codec.encode(value)) as typeof value
  // `toBe` asks for the same object, not an equal one. The map and the date take numbers of their
  // own, so a miscount in `decode` would lead to a wrong object here.
  expect(copy.again).toBe(copy.map.get(1))
  expect(copy.list[0]).toBe(copy.again)
})

test('a class instance arrives as its own values', () => {
  class Animal {
    name = 'cat'
    speak() {}
  }
  expect(codec.decode(codec.encode(new Animal()))).toStrictEqual({ name: 'cat' })
})

test.each([() => {}, { inside: [() => {}] }, Symbol('s'), Promise.resolve(), new WeakMap()])(
  '%s is refused',
  value => {
    // The second value shows that a function is also found two levels down.
    expect(() => codec.encode(value)).toThrow('An object could not be cloned.')
  },
)
