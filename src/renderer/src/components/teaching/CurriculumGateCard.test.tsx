/*
 * Renders the gate card against a stubbed `window.tavik` and works it through registered controls,
 * as a user would. One curriculum with two paths serves both tests: the first reads the figures
 * and the order of modules, the second goes through a refused and then an accepted ratification.
 * What is typed has to outlive the card, so the second test unmounts it and renders it anew in
 * between.
 */
import { act } from 'react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { Curriculum, CurriculumModule, CurriculumSource } from '../../../../contract/index.ts'
import { getControl } from '../../../shared/index.ts'
import { render } from '../../../shared/testing.tsx'
import { RecordsContext } from '../records/useRecords.ts'
import { CurriculumGateCard } from './CurriculumGateCard.tsx'

type Kind = Pick<CurriculumSource, 'provenance_class' | 'source_type'>
const docs: Kind = { provenance_class: 'official-vendor-docs', source_type: 'reference' }
const course: Kind = { provenance_class: 'reputable-third-party', source_type: 'course' }

/**
 * The index of a source goes into its `local_path`, so two sources of the same kind still get
 * different React keys.
 */
const module = (path: string, order: number, title: string, sources: readonly Kind[]): CurriculumModule => ({
  id: `${path}${order}`,
  curriculum_id: 'c1',
  path_label: path,
  module_order: order,
  title,
  objectives_json: '["Name every field"]',
  practice_tier: 1,
  assessment_design: '',
  threshold: 'pass within 2 attempts',
  created_at: '2026-03-26T14:05:00.000Z',
  sources: sources.map((kind, index) => ({
    ...kind,
    url: `https://lamps.example/${index}`,
    retrieved_at: '2026-03-26T14:05:00.000Z',
    local_path: `/${path}/${order}/${index}`,
    hash: '',
  })),
})

/**
 * The modules of path-a are listed in the wrong order on purpose, so the test sees whether they
 * get sorted. Its three sources are one course and two docs, which gives 33% and 67%. Path-b has
 * nothing but a reference, which brings up the REFERENCE-ONLY note.
 */
const proposed: Curriculum = {
  id: 'c1',
  agent_id: 'a1',
  domain: 'Energy labels',
  status: 'proposed',
  chosen_path: null,
  thresholds_json: '{}',
  cost_estimate_json: '{}',
  gaps_json: '[{"path":"path-b","module":"Market stalls","reason":"NO-SOURCE-NO-SHIP"}]',
  created_at: '2026-03-26T14:05:00.000Z',
  ratified_at: null,
  rejection_reason: null,
  modules: [
    module('path-a', 2, 'Find the class', []),
    module('path-a', 1, 'Read a label', [course, docs, docs]),
    module('path-b', 1, 'The rules in short', [docs]),
  ],
}

/**
 * Shared by the tests, so `afterEach` has to reset it. Removing the stubbed globals would leave
 * its calls and queued answers in place.
 */
const ratify = vi.fn()
beforeEach(() => {
  vi.stubGlobal('tavik', {
    education: {
      get: async () => proposed,
      recomputeEstimate: async () => ({ missingComponents: [], method: 'mean', paths: {} }),
      ratify,
    },
  })
})
afterEach(() => {
  vi.unstubAllGlobals()
  ratify.mockReset()
})

const show = async () => {
  const agents = { value: [{ id: 'a1', name: 'Otto' }] }
  return render(
    <RecordsContext value={{ agents } as never}>
      <CurriculumGateCard curriculumId="c1" />
    </RecordsContext>,
  )
}
/** Presses the control with this id. If there are several, it is the last one. */
const press = (id: string) =>
  act(async () => {
    const element = getControl(id)?.getEl()
    if (element instanceof HTMLElement) element.click()
  })

test('each path says what it is learnt from, in the order of its modules', async () => {
  const { page } = await show()
  const [first, second] = [...page.querySelectorAll('section section')].map(each => each.textContent ?? '')
  expect(first).toMatch(/67% official-vendor-docs \(3 sources\)33% reputable-third-party \(3 sources\)/)
  expect(first).toMatch(/1\. Read a label.*2\. Find the class/)
  expect(second).toContain('TYPES: 100% reference — REFERENCE-ONLY: teaches recall')
  expect(page.textContent).toContain('module dropped: path-b/"Market stalls"')
})

test('a refused choice says why, and keeps what the user has typed until it is taken', async () => {
  const typed = { 'path-b/The rules in short': 'pass at once' }
  const { page, unmount } = await show()
  // The threshold fields of both paths have the same id. The one found is the last, in path-b, as
  // `typed` expects.
  await act(async () =>
    getControl('curriculumGate.pass-threshold-editable-before-rat')?.invoke('pass at once'),
  )
  ratify.mockRejectedValueOnce(new Error('The database is locked.'))
  await press('curriculumGate.ratify.c1')
  expect(page.textContent).toContain('The database is locked.')
  await unmount()

  // A new card with no state of its own: the text can now come only from the drafts kept outside
  // the component.
  const again = await show()
  ratify.mockResolvedValueOnce({ ...proposed, status: 'ratified', chosen_path: 'path-b' })
  await press('curriculumGate.ratify.c1')
  expect(ratify).toHaveBeenLastCalledWith('c1', 'path-b', typed)
  expect(again.page.textContent).toContain('Status: ratified · Path: path-b')
  expect(getControl('curriculumGate.ratify.c1')).toBeUndefined()
})
