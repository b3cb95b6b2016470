import type { Finding } from '../../contract/index.ts'
import { handle } from '../messages/index.ts'
import { DEFAULT_WS_ID } from '../storage/index.ts'
import { listAnomalyFlags, resolveAnomalyFlag } from '../trust/index.ts'
import {
  acknowledgeFinding,
  getFinding,
  listAnomalyFindings,
  listFindings,
  refuseImmutable,
  resolveFinding,
} from './findings.ts'

type CarryOut = (finding: Finding) => void

const carriedOut: CarryOut[] = []

/** For subsystems whose findings propose something. They get the finding as it was before, whatever its kind. */
export function onAcknowledged(carryOut: CarryOut): void {
  carriedOut.push(carryOut)
}

export function registerFindingHandlers(): void {
  handle('governance:findings:list', listFindings)
  handle('governance:findings:anomalies', listAnomalyFindings)
  handle('governance:findings:acknowledge', id => {
    const finding = getFinding(id)
    if (!finding) return
    refuseImmutable(finding)
    // First what the finding proposes: if that fails, it stays open and can be accepted again.
    for (const carryOut of carriedOut) carryOut(finding)
    acknowledgeFinding(id)
  })
  handle('governance:findings:resolve', resolveFinding)
  handle('anomalyFlag:resolve', resolveAnomaly)
}

/** The memory manager reports what it flags as a finding, too. */
function resolveAnomaly(flagId: string): void {
  const flag = listAnomalyFlags('open').find(({ id }) => id === flagId)
  resolveAnomalyFlag(flagId)
  if (!flag) return
  const { targetAgentId, flaggedEntry } = flag
  const reported = listFindings(DEFAULT_WS_ID, { kind: 'anomaly_flag', status: 'open' }).filter(
    ({ contentStructured: told }) => told.agentId === targetAgentId && told.flaggedEntry === flaggedEntry,
  )
  for (const { id } of reported) resolveFinding(id)
}
