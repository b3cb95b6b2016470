import type { Finding } from '../../../contract/index.ts'
import { handle } from '../../frame/messages/index.ts'
import { DEFAULT_WS_ID } from '../../frame/storage/index.ts'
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

/**
 * Adds a function that carries out what accepted findings propose. It gets every finding, as it was before it was
 * accepted.
 */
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
    // Carries out first what the finding proposes. If that fails, the finding stays open and can be accepted again.
    for (const carryOut of carriedOut) carryOut(finding)
    acknowledgeFinding(id)
  })
  handle('governance:findings:resolve', resolveFinding)
  handle('anomalyFlag:resolve', resolveAnomaly)
}

/** Settles a flag, and the finding with which the memory manager has reported it. */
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
