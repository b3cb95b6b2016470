import { onHrProposalAcknowledged } from '../hr/index.ts'
import { handle } from '../messages/index.ts'
import {
  acknowledgeFinding,
  getFinding,
  listAnomalyFindings,
  listFindings,
  refuseImmutable,
  resolveFinding,
} from './findings.ts'

export function registerFindingHandlers(): void {
  handle('governance:findings:list', listFindings)
  handle('governance:findings:anomalies', listAnomalyFindings)
  handle('governance:findings:acknowledge', id => {
    const finding = getFinding(id)
    if (!finding) return
    refuseImmutable(finding)
    // First what the finding proposes: if that fails, it stays open and can be accepted again.
    onHrProposalAcknowledged(finding)
    acknowledgeFinding(id)
  })
  handle('governance:findings:resolve', resolveFinding)
}
