const lists: unknown[][] = []

/** A list of answers that a test has prepared. It is emptied before the next test, even if this one fails. */
export function scripted<T>(): T[] {
  const list: T[] = []
  lists.push(list)
  return list
}

export function forgetScripted(): void {
  for (const list of lists) list.length = 0
}
