import { AnomalyFlags } from './AnomalyFlags.tsx'

export function MemoryTab() {
  return <AnomalyFlags />
}
