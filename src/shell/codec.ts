/** Writes bytes as text, and reads them again. Node and the page do that in different ways. */
export interface ByteText {
  write(bytes: Uint8Array): string
  /**
   * `decode` uses the whole `buffer` of the result, so the array must fill it from the first byte
   * to the last. A view into a larger buffer would bring foreign bytes along.
   */
  read(text: string): Uint8Array<ArrayBuffer>
}

/**
 * `encode` throws for a value that can't be cloned, `decode` for text that is no JSON or that
 * names an unknown kind.
 */
export interface Codec {
  encode(value: unknown): string
  decode(text: string): unknown
}

/**
 * Turns values into text and back, with the result that a structured clone would have. The page gets this function as
 * source text, so it must not refer to anything outside.
 */
export function createCodec(bytes: ByteText): Codec {
  // An object with only this key stands for something that JSON can't express: {"~": [kind, ...details]}.
  const mark = '~'
  type Special = [kind: string, ...details: unknown[]]
  type Record = { [key: string]: unknown }
  // A name that isn't listed here, such as one that an application gave its own error, is read
  // back as a plain `Error`.
  const errors: { [name: string]: ErrorConstructor } = {
    Error,
    EvalError,
    RangeError,
    ReferenceError,
    SyntaxError,
    TypeError,
    URIError,
  }
  // The keys are the tags that `Object.prototype.toString` reports. A Node `Buffer` reports
  // `Uint8Array`, so it arrives as one.
  const views: { [name: string]: new (buffer: ArrayBuffer) => ArrayBufferView } = {
    Int8Array,
    Uint8Array,
    Uint8ClampedArray,
    Int16Array,
    Uint16Array,
    Int32Array,
    Uint32Array,
    Float32Array,
    Float64Array,
    BigInt64Array,
    BigUint64Array,
    DataView,
  }

  const special = (...content: Special): Record => ({ [mark]: content })
  const refuse = (): never => {
    throw new Error('An object could not be cloned.')
  }

  // Assigning to `__proto__` would replace the prototype of the target. Defining it makes it an
  // ordinary member.
  function put(target: Record, key: string, value: unknown): void {
    if (key === '__proto__')
      Object.defineProperty(target, key, { value, writable: true, enumerable: true, configurable: true })
    else target[key] = value
  }

  function encode(value: unknown): string {
    // Each object gets the number of its first visit, from 0. `decode` has to count in the same
    // order, or references would lead to the wrong objects.
    const seen = new Map<object, number>()

    function pack(value: unknown): unknown {
      switch (typeof value) {
        case 'string':
        case 'boolean':
          return value
        case 'number':
          if (Number.isFinite(value) && !Object.is(value, -0)) return value
          // JSON would write NaN and the infinities as null, and -0 as 0. `String(-0)` is "0" as
          // well, so the sign is written out.
          return special('number', Object.is(value, -0) ? '-0' : String(value))
        case 'undefined':
          return special('undefined')
        case 'bigint':
          return special('bigint', String(value))
        case 'object':
          return value === null ? null : packObject(value)
        default:
          return refuse()
      }
    }

    function packObject(value: object): unknown {
      const known = seen.get(value)
      if (known !== undefined) return special('again', known)
      // This comes before the members are packed, so that a circle finds itself: `circle.self =
      // circle` becomes `{"self":{"~":["again",0]}}`.
      seen.set(value, seen.size)
      if (Array.isArray(value)) return value.map(pack)
      const prototype = Object.getPrototypeOf(value)
      if (prototype === Object.prototype || prototype === null) return packRecord(value as Record)

      // The tag also recognizes objects of another realm, for which `instanceof` would fail. Class
      // instances without a tag of their own give "Object".
      const kind = Object.prototype.toString.call(value).slice(8, -1)
      if (kind === 'Object') return packRecord(value as Record)
      // The time of an invalid date is NaN, which needs `pack` to get through JSON.
      if (kind === 'Date') return special('Date', pack((value as Date).getTime()))
      // Keys and values alternate in one list. `flat` opens one level only, so a key that is
      // itself an array stays whole: `[[[1], 2]]` becomes `[[1], 2]`.
      if (kind === 'Map')
        return special(
          'Map',
          Array.from(value as Map<unknown, unknown>)
            .flat()
            .map(pack),
        )
      if (kind === 'Set') return special('Set', Array.from(value as Set<unknown>, pack))
      if (kind === 'RegExp') return special('RegExp', (value as RegExp).source, (value as RegExp).flags)
      if (kind === 'ArrayBuffer')
        return special('ArrayBuffer', bytes.write(new Uint8Array(value as ArrayBuffer)))
      if (ArrayBuffer.isView(value)) {
        // Only the bytes that the view covers are written, not the rest of its buffer.
        return special(
          'view',
          kind,
          bytes.write(new Uint8Array(value.buffer, value.byteOffset, value.byteLength)),
        )
      }
      if (kind === 'Error') {
        const { name, message, stack } = value as Error
        // An empty list means that there is no cause, which differs from a cause that is
        // undefined.
        const cause = Object.hasOwn(value, 'cause') ? [pack((value as Error).cause)] : []
        return special('Error', name, String(message), stack ?? null, ...cause)
      }
      if (kind === 'Number' || kind === 'String' || kind === 'Boolean')
        return special('boxed', pack((value as { valueOf(): unknown }).valueOf()))
      return refuse()
    }

    function packRecord(value: Record): unknown {
      const record: Record = {}
      for (const key of Object.keys(value)) put(record, key, pack(value[key]))
      // A real object with the key "~" is wrapped, or `decode` would take it for a special value:
      // `{"~":1}` becomes `{"~":["record",{"~":1}]}`.
      return Object.hasOwn(record, mark) ? special('record', record) : record
    }

    return JSON.stringify(pack(value))
  }

  function decode(text: string): unknown {
    const packed: unknown = JSON.parse(text)
    // Without the quoted mark there is nothing to restore. Quotes inside a string are escaped, so
    // they don't match; the string "~" does, and merely costs a walk through the values.
    if (!text.includes(`"${mark}"`)) return packed
    // The objects in the order in which `pack` has found them, so that they can be referred to by number.
    const met: unknown[] = []
    // Must be called once for each object that `pack` numbered, and before its content is
    // unpacked, since the content may refer back to it.
    const meet = <T>(value: T): T => {
      met.push(value)
      return value
    }

    function unpack(value: unknown): unknown {
      if (typeof value !== 'object' || value === null) return value
      if (Array.isArray(value)) return unpackList(meet(value))
      // Nothing is counted here, because kinds such as `undefined` and `again` have no number. The
      // others call `meet` themselves.
      if (Object.hasOwn(value, mark)) return unpackSpecial((value as Record)[mark] as Special)
      return unpackRecord(meet(value as Record))
    }

    function unpackList(list: unknown[]): unknown[] {
      // The items are replaced within the same array, so references to it that were already handed
      // out stay right.
      for (let index = 0; index < list.length; index++) list[index] = unpack(list[index])
      return list
    }

    function unpackRecord(record: Record): Record {
      for (const key of Object.keys(record)) put(record, key, unpack(record[key]))
      return record
    }

    function unpackSpecial([kind, first, second, third, ...rest]: Special): unknown {
      switch (kind) {
        case 'undefined':
          return undefined
        case 'number':
          return Number(first)
        case 'bigint':
          return BigInt(first as string)
        case 'again':
          return met[first as number]
        case 'record':
          // The inner object goes straight to `unpackRecord`; through `unpack` its "~" would be
          // read as a mark again.
          return unpackRecord(meet(first as Record))
        case 'Date':
          return meet(new Date(unpack(first) as number))
        case 'RegExp':
          return meet(new RegExp(first as string, second as string))
        case 'ArrayBuffer':
          return meet(bytes.read(first as string).buffer)
        case 'view':
          return meet(new (views[first as string] ?? Uint8Array)(bytes.read(second as string).buffer))
        case 'boxed':
          return meet(Object(unpack(first)))
        case 'Map': {
          const map = meet(new Map())
          const flat = first as unknown[]
          // The key is unpacked before its value, in the order in which `pack` went through the
          // flat list.
          for (let index = 0; index < flat.length; index += 2)
            map.set(unpack(flat[index]), unpack(flat[index + 1]))
          return map
        }
        case 'Set': {
          const set = meet(new Set())
          for (const item of first as unknown[]) set.add(unpack(item))
          return set
        }
        case 'Error': {
          const error = meet(new (errors[first as string] ?? Error)(second as string))
          // Defined rather than assigned, so that `stack` isn't enumerable, and replaces the one
          // that was just made here. Null stands for a missing stack.
          Object.defineProperty(error, 'stack', {
            value: third ?? undefined,
            writable: true,
            configurable: true,
          })
          if (rest.length > 0)
            Object.defineProperty(error, 'cause', {
              value: unpack(rest[0]),
              writable: true,
              configurable: true,
            })
          return error
        }
        default:
          throw new Error(`A message held a value of an unknown kind: ${kind}`)
      }
    }

    return unpack(packed)
  }

  return { encode, decode }
}
