import { useMemo } from 'react'
import { useRequest } from '../../../../shared/index.ts'
import { ErrorLine } from '../../controls/ErrorLine.tsx'
import { SkillAcquisitionCard } from './SkillAcquisitionCard.tsx'

/** The card of skills that were kept for the user's decision. */
export function StoredAcquisition({ id, isPlain }: { id: string; isPlain?: boolean }) {
  const { value: found, error } = useRequest(() => window.tavik.approvals.getAcquisitionSet(id), [id])
  const data = useMemo(
    () =>
      found && {
        query: found.query,
        agentName: found.agent_name,
        candidates: JSON.parse(found.candidates_json),
        triage: JSON.parse(found.triage_json),
      },
    [found],
  )
  if (!found || !data) return <ErrorLine>{error}</ErrorLine>
  return <SkillAcquisitionCard data={data} setId={id} since={found.created_at} isPlain={isPlain} />
}
