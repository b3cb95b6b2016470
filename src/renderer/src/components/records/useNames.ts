import { useRecords } from './useRecords.ts'

/** Answers an agent's name by its id. */
export function useNames() {
  const agents = useRecords().agents.value ?? []
  return (id: string) => agents.find(agent => agent.id === id)?.name || 'an agent who has gone'
}
