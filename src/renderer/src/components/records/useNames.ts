import { useRecords } from './useRecords.ts'

/** Of agents, by their ids. */
export function useNames() {
  const agents = useRecords().agents.value ?? []
  return (id: string) => agents.find(agent => agent.id === id)?.name || 'an agent who has gone'
}
