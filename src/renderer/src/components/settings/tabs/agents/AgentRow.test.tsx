/*
 * Renders a single row and follows a deletion from its question to the calls it makes. The stubs
 * for cancelling and deleting write into one list, `done`, so that their order can be checked as
 * well.
 */
import { act } from 'react'
import { afterEach, expect, test, vi } from 'vitest'
import type { Agent } from '../../../../../../contract/index.ts'
import { getControl } from '../../../../../shared/index.ts'
import { render } from '../../../../../shared/testing.tsx'
import { AgentRow } from './AgentRow.tsx'

// The row needs only `agents.again` of the records, so no provider has to surround it.
vi.mock('../../../records/useRecords.ts', () => ({ useRecords: () => ({ agents: { again() {} } }) }))
afterEach(() => vi.unstubAllGlobals())

test('what an agent is examined on is named before the agent is deleted, and ends with it', async () => {
  const done: string[] = []
  const note = (what: string) => async (id: string) => void done.push(`${what} ${id}`)
  const lesson = (id: string, agentId: string) => ({
    id,
    agentId,
    domain: `Lamps of ${agentId}`,
    error: null,
  })
  // Ben's lesson is there to show that another agent's work is neither named nor cancelled.
  vi.stubGlobal('tavik', {
    agents: { delete: note('delete') },
    ai: { cancel: note('cancel') },
    education: { listWork: async () => [lesson('exam', 'ada'), lesson('other', 'ben')] },
    tasks: { list: async () => [] },
    workflows: { listNeeding: async () => [] },
  })
  const agent = { id: 'ada', name: 'Ada', role: {}, profile: {}, privilegedRoles: [] } as unknown as Agent
  await render(<AgentRow agent={agent} index={0} selected={false} onFiles={() => {}} onEdit={() => {}} />)
  // This only asks; nothing is deleted until `.confirm` is invoked.
  await act(async () => getControl('settings.delete.ada')?.invoke())
  expect(document.body.textContent).toContain('Ada is at work on “Lamps of ada”: that is cancelled.')
  await act(async () => getControl('settings.delete.ada.confirm')?.invoke())
  expect(done).toEqual(['cancel exam', 'delete ada'])
})
