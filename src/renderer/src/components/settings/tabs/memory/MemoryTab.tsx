/*
 * Puts the memory manager, the vault and the open flags below each other, without state of its
 * own.
 */
import { AnomalyFlags } from './AnomalyFlags.tsx'
import { MemoryManagerEditSection } from './MemoryManagerEditSection.tsx'
import { ObsidianVaultSection } from './ObsidianVaultSection.tsx'

export function MemoryTab() {
  return (
    <>
      <MemoryManagerEditSection />
      <ObsidianVaultSection />
      <AnomalyFlags />
    </>
  )
}
