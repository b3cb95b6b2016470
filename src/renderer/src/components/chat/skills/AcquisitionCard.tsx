import { useId } from 'react'
import type { CardProps } from '../cards.ts'
import { SkillAcquisitionCard } from './SkillAcquisitionCard.tsx'
import { StoredAcquisition } from './StoredAcquisition.tsx'

/** What the chief has found when it was asked for a skill. */
export function AcquisitionCard({ answer }: CardProps) {
  const ownId = useId()
  if (!('skillAcquisition' in answer)) return null
  const { skillAcquisition: data } = answer
  const id = data.acquisitionSetId
  // The chief's words above it say so already.
  const triage = { ...data.triage, problem: undefined }
  return id ? (
    <StoredAcquisition id={id} beside={data} />
  ) : (
    <SkillAcquisitionCard data={{ ...data, triage }} setId={ownId} since="" />
  )
}
