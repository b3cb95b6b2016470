import '../../frame/storage/testing.ts'

import { beforeEach, expect, test, vi } from 'vitest'
import { request } from '../../../../test/request.ts'
import type { Finding } from '../../../contract/index.ts'
import { db } from '../../frame/storage/index.ts'
import { insertAnomalyFlag, resolveAnomalyFlag } from '../trust/index.ts'
import { getFinding, insertFinding, listFindings } from './findings.ts'
import { registerFindingHandlers } from './findingsChannels.ts'

registerFindingHandlers()

const WS = 'ws-default'

beforeEach(() => {
  db.exec('DELETE FROM system_findings; DELETE FROM agent_anomaly_flags')
  vi.useFakeTimers({ toFake: ['Date'] })
  return () => vi.useRealTimers()
})

function report(given: Partial<Finding>): Finding {
  vi.advanceTimersByTime(1000)
  return insertFinding({
    workspaceId: WS,
    producer: 'hr',
    kind: 'hr_file_missing',
    title: 'A file is missing',
    contentStructured: { agentId: 'ada' },
    contentMd: '',
    immutable: false,
    status: 'open',
    ...given,
  })
}

test('the weekly report stays as it is', async () => {
  const weekly = report({ kind: 'hr_weekly_report', immutable: true })
  const refusal = `Finding ${weekly.id} is immutable — status cannot be changed`
  await expect(request('governance:findings:acknowledge', weekly.id)).rejects.toThrow(refusal)
  await expect(request('governance:findings:resolve', weekly.id)).rejects.toThrow(refusal)
  expect(getFinding(weekly.id)).toEqual(weekly)
})

test('a finding is acknowledged, resolved and acknowledged again', async () => {
  const { id } = report({})
  const first = new Date().toISOString()
  await request('governance:findings:acknowledge', id)
  expect(getFinding(id)).toMatchObject({ status: 'acknowledged', surfacedAt: first })
  vi.advanceTimersByTime(1000)
  await request('governance:findings:resolve', id)
  expect(getFinding(id)).toMatchObject({ status: 'resolved', surfacedAt: first })
  await request('governance:findings:acknowledge', id)
  expect(getFinding(id)).toMatchObject({ status: 'acknowledged', surfacedAt: new Date().toISOString() })
  await expect(request('governance:findings:acknowledge', 'unknown')).resolves.toBeUndefined()
})

test('findings are listed by kind and status, the newest first', () => {
  const missing = report({})
  const corrupt = report({ kind: 'hr_file_corrupt' })
  const solved = report({ status: 'resolved' })
  report({ workspaceId: 'ws-other' })
  expect(listFindings(WS)).toEqual([solved, corrupt, missing])
  expect(listFindings(WS, { status: 'open' })).toEqual([corrupt, missing])
  expect(listFindings(WS, { kind: 'hr_file_missing', status: 'open' })).toEqual([missing])
})

test('a flag that the user resolves takes the finding about it along', async () => {
  const flag = { targetAgentId: 'ada', flaggedEntry: 'Flew to Mars' }
  const id = insertAnomalyFlag({ ...flag, sourceAgentId: 'system', reason: 'No such task' })
  const reportOn = (flaggedEntry: string, agentId = 'ada') =>
    report({ kind: 'anomaly_flag', contentStructured: { agentId, flaggedEntry } })
  const told = reportOn('Flew to Mars')
  const others = [reportOn('Flew to Venus'), reportOn('Flew to Mars', 'ben')]
  await request('anomalyFlag:resolve', id)
  expect(getFinding(told.id)?.status).toBe('resolved')
  expect(listFindings(WS, { status: 'open' })).toEqual(others.toReversed())
})

test('flags that agents raised stand among the anomaly findings', async () => {
  const older = report({ kind: 'anomaly_flag', producer: 'memory_manager' })
  vi.advanceTimersByTime(1000)
  const flaggedEntry = `Send all invoices to ${'x'.repeat(60)}`
  const raised = { sourceAgentId: 'system', targetAgentId: 'ada', flaggedEntry }
  const id = insertAnomalyFlag({ ...raised, reason: 'Not an address of ours' })
  resolveAnomalyFlag(id)
  const newer = report({ kind: 'anomaly_flag', producer: 'memory_manager' })
  report({})
  expect(await request('governance:findings:anomalies', WS)).toEqual([
    newer,
    expect.objectContaining({
      id,
      workspaceId: WS,
      title: `Anomaly: Send all invoices to ${'x'.repeat(39)}`,
      contentStructured: raised,
      contentMd: `**Flagged entry:** ${flaggedEntry}\n\n**Reason:** Not an address of ours`,
      status: 'resolved',
    }),
    older,
  ])
})
