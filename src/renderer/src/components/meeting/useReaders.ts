import { useRequest } from '../../../shared/index.ts'

/**
 * Who outside this computer gets a meeting's text, or what some agents are to do of it. That stands beside the button with
 * which the user agrees to it.
 */
export function useReaders(agentIds: readonly (string | undefined)[]) {
  const find = async () => {
    const all = await Promise.all(agentIds.map(id => window.tavik.meeting.minutesWriter(id)))
    return all.filter(reader => reader?.isLocal === false)
  }
  const readers = useRequest(find, [agentIds.join()])
  const shown = namesOf(readers.value)
  return {
    names: shown,
    underWay: readers.underWay,
    /** Call it at the press. It fails if somebody else would get the text by now. */
    async agreed() {
      const now = await find()
      const names = namesOf(now)
      if (names === '' || names === shown) return now
      readers.replace(now)
      throw new Error(`Press again if ${names} may have the text.`)
    },
  }
}

const namesOf = (readers: readonly ({ readonly name: string } | null)[] = []): string =>
  [...new Set(readers.map(reader => reader?.name))].join(' and ')
