/** Makes every function of a closed object throw, except for the one that says whether it is closed. */
export function endObject(object: object, kind: { readonly prototype: object }): void {
  const names = [...Object.getOwnPropertyNames(kind.prototype), ...Object.keys(object)]
  for (const name of names) {
    if (name === 'isDestroyed' || name === 'constructor' || name.startsWith('_')) continue
    const refuse = () => {
      throw new TypeError('Object has been destroyed')
    }
    const isCall = typeof Reflect.get(object, name) === 'function'
    Object.defineProperty(object, name, isCall ? { value: refuse } : { get: refuse })
  }
}
