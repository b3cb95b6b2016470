/**
 * Carries values between a preload and its page, mostly as copies, with functions replaced by
 * wrappers. cross walks through a value and calls wrap for a function; the wrapper later uses
 * cross again, for its arguments in one direction and its result in the other. Both share a map
 * that tells which function stands behind a wrapper. On top of this, one method puts a frozen api
 * on window, and the other runs a function of the preload on the side of the page.
 */
type Callable = (...args: unknown[]) => unknown
type Side = 'preload' | 'page'

export interface ContextBridge {
  exposeInMainWorld(key: string, api: unknown): void
  executeInMainWorld(script: { func: Callable; args?: unknown[] }): unknown
}

/**
 * Passes values and functions between a preload and its page, with Electron's rules for separate worlds. The page gets
 * this function as source text, so it must not refer to anything outside.
 */
export function createContextBridge(): ContextBridge {
  const deepest = 1000
  const originals = new WeakMap<Callable, { call: Callable; side: Side }>()

  function cross(
    value: unknown,
    from: Side,
    to: Side,
    passed = new Map<object, unknown>(),
    depth = 0,
  ): unknown {
    if (depth >= deepest) {
      throw new TypeError(
        `Electron contextBridge recursion depth exceeded.  Nested objects deeper than ${deepest} are not supported.`,
      )
    }
    if (typeof value === 'symbol') throw new Error('An object could not be cloned.')
    if (value === null || (typeof value !== 'object' && typeof value !== 'function')) return value
    // An object that was met before gives the same copy. Since keep registers lists and objects
    // before they are filled, an object that contains itself ends here instead of running into the
    // depth limit.
    const known = passed.get(value)
    if (known !== undefined) return known
    const keep = <T extends object>(copy: T): T => {
      passed.set(value, copy)
      return copy
    }
    const next = (inner: unknown) => cross(inner, from, to, passed, depth + 1)

    if (typeof value === 'function') {
      const original = originals.get(value as Callable)
      // A function that returns to its own side is unwrapped. If the page hands back a function
      // that the preload exposed, the preload gets its original, not a wrapper around a wrapper.
      return original?.side === to ? original.call : keep(wrap(value as Callable, from, to))
    }
    if (Array.isArray(value)) {
      const list: unknown[] = keep([])
      for (const item of value) list.push(next(item))
      return list
    }
    if (value instanceof Promise) {
      return keep(
        new Promise((resolve, reject) => {
          value.then(
            result => {
              // An error thrown in this callback wouldn't reach the new promise, which would then
              // stay pending. So it is caught and passed to reject.
              try {
                resolve(cross(result, from, to))
              } catch (error) {
                reject(error)
              }
            },
            reason => reject(cross(reason, from, to)),
          )
        }),
      )
    }
    if (value instanceof Error) return keep(new Error(value.message))
    if (value instanceof Node || value instanceof Blob) return value
    const cloned =
      value instanceof Date ||
      value instanceof Map ||
      value instanceof Set ||
      value instanceof RegExp ||
      value instanceof ArrayBuffer ||
      ArrayBuffer.isView(value)
    if (cloned) {
      try {
        return keep(structuredClone(value))
      } catch {
        throw new Error('An object could not be cloned.')
      }
    }
    const copy: { [key: string]: unknown } = keep({})
    for (const [key, inner] of Object.entries(value)) {
      // A symbol as a property is left out, while one in a list throws. Object.entries sees own
      // enumerable properties alone, so methods from the prototype of a class don't cross.
      if (typeof inner !== 'symbol') copy[key] = next(inner)
    }
    return copy
  }

  function wrap(call: Callable, from: Side, to: Side): Callable {
    const wrapper: Callable = (...args) => {
      const passed = new Map<object, unknown>()
      // The caller is on the other side, so arguments cross from `to` to `from`. They share one
      // map: an object that is passed twice arrives as one object.
      const crossed = args.map(arg => cross(arg, to, from, passed))
      let result: unknown
      try {
        result = call(...crossed)
      } catch (error) {
        const message = (error as Error | undefined)?.message
        throw new Error(
          typeof message === 'string'
            ? message
            : 'An unknown exception occurred in the isolated context, an error occurred but a valid exception was not thrown.',
        )
      }
      return cross(result, from, to)
    }
    originals.set(wrapper, { call, side: from })
    return wrapper
  }

  function freeze(value: unknown): void {
    if (value === null || (typeof value !== 'object' && typeof value !== 'function')) return
    // Freezing a typed array that has elements throws, so views are skipped. The check for frozen
    // values also ends cycles, since each value is frozen before its properties are visited.
    if (ArrayBuffer.isView(value) || Object.isFrozen(value)) return
    Object.freeze(value)
    for (const key of Object.getOwnPropertyNames(value)) freeze((value as { [key: string]: unknown })[key])
  }

  return {
    exposeInMainWorld(key, api) {
      if (key in window) {
        throw new Error('Cannot bind an API on top of an existing property on the window object')
      }
      const exposed = cross(api, 'preload', 'page')
      freeze(exposed)
      // Without `writable` and `configurable`, the property can be neither replaced nor deleted by
      // the page.
      Object.defineProperty(window, key, { value: exposed, enumerable: true })
    },
    executeInMainWorld({ func, args = [] }) {
      let call = func
      try {
        // Without the preload's variables, as in a world of its own.
        // biome-ignore lint/security/noGlobalEval: the text is the preload's own function
        call = globalThis.eval(`(${func})`)
      } catch (error) {
        // The page has a content policy that doesn't allow this. The original function is then used.
        if (!(error instanceof EvalError)) throw error
      }
      // The function counts as one of the page, so its arguments are copied from the preload to
      // the page, and its result is copied back.
      return wrap(call, 'page', 'preload')(...args)
    },
  }
}
