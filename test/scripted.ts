const lists: unknown[][] = []

/** What a test has prepared for requests and questions to come. The next test finds the list empty, however this one ends. */
export function scripted<T>(): T[] {
  const list: T[] = []
  lists.push(list)
  return list
}

export function forgetScripted(): void {
  for (const list of lists) list.length = 0
}
