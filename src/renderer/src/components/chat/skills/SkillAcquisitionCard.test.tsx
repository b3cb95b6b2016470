/*
 * Checks which agent the card picks to install for, read from the state of its registered chooser.
 * Records and approvals are mocked and skillsLib.list is stubbed with an empty list, so the target
 * depends only on `agentName`, the user's choice and `present`.
 */
import { act } from 'react'
import { afterEach, expect, test, vi } from 'vitest'
import type { Agent } from '../../../../../contract/index.ts'
import { getControl } from '../../../../shared/index.ts'
import { render } from '../../../../shared/testing.tsx'
import { SkillAcquisitionCard } from './SkillAcquisitionCard.tsx'

const agents = ['Ada', 'Nora'].map(name => ({ id: name, name, privilegedRoles: [] }) as unknown as Agent)
/**
 * The mocked useRecords reads this at each render, so assigning it before a rerender lets an agent
 * vanish.
 */
let present = agents
vi.mock('../../records/useRecords.ts', () => ({ useRecords: () => ({ agents: { value: present } }) }))
vi.mock('../../work/approvals.ts', () => ({ useApprovalChanges: () => {} }))
afterEach(() => vi.unstubAllGlobals())

test('a skill is installed for the agent for whom it was found or who was chosen, and for nobody in their place', async () => {
  vi.stubGlobal('tavik', { skillsLib: { list: async () => [] } })
  const triage = { route: 'track-a', coverageScore: 1, reason: '' } as const
  const card = (agentName: string | null) => (
    <SkillAcquisitionCard data={{ query: 'tax', agentName, candidates: [], triage }} setId="set" since="" />
  )
  const chooser = () => getControl('skillAcq.agent-id.set')
  const shown = () => chooser()?.readState()
  const { rerender, page } = await render(card('nora'))
  expect(shown()).toMatchObject({ label: 'Nora' })
  await rerender(card(null))
  expect(shown()).toMatchObject({ label: 'Ada' })
  await rerender(card('Nora Vale'))
  expect(shown()).toMatchObject({ label: null })
  expect(page.textContent).toContain('Choose an agent')
  await act(async () => chooser()?.invoke('Nora'))
  expect(shown()).toMatchObject({ label: 'Nora' })
  // Nora was chosen by her id. The choice outlasts her, matches nobody, and Ada does not take her
  // place.
  present = agents.slice(0, 1)
  await rerender(card('Nora Vale'))
  expect(shown()).toMatchObject({ label: null })
})
