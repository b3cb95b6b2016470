import type { SkillAcquisitionResult } from '../../../../../contract/index.ts'
import { ErrorLine, useRequest } from '../../../../shared/index.ts'
import { SkillAcquisitionCard } from './SkillAcquisitionCard.tsx'

interface StoredAcquisitionProps {
  id: string
  /** Curricula and failed modules that have to do with the same wish. They are decided on their own. */
  beside?: Pick<SkillAcquisitionResult, 'proposedCurricula' | 'failedModuleRuns'>
  isPlain?: boolean
}

/** The card of skills that were kept for the user's decision. */
export function StoredAcquisition({ id, beside, isPlain }: StoredAcquisitionProps) {
  const { value: found, error } = useRequest(async () => {
    const stored = await window.tavik.approvals.getAcquisitionSet(id)
    if (!stored) return null
    const { query, agent_name: agentName, created_at: since } = stored
    const [candidates, triage] = [stored.candidates_json, stored.triage_json].map(text => JSON.parse(text))
    return { data: { query, agentName, candidates, triage }, since }
  }, [id])
  if (!found) return <ErrorLine>{error}</ErrorLine>
  const data = { ...beside, ...found.data }
  return <SkillAcquisitionCard data={data} since={found.since} setId={id} isPlain={isPlain} />
}
