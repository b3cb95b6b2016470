import { EventEmitter } from 'node:events'
import type { BrowserWindow as Window } from 'electron'
import { afterEach, expect, test, vi } from 'vitest'
import type { CuQuestion } from '../../../contract/index.ts'
import { enterEmptyHome, startStorage } from '../../frame/storage/testingHome.ts'

enterEmptyHome()
const { runMigrations } = await startStorage()
runMigrations()
const { BrowserWindow, globalShortcut, screen } = await import('electron')

let shown: CuQuestion
let window: Window
vi.mock(import('../../frame/window/index.ts'), async original => ({
  ...(await original()),
  reviveOnce: () => {},
  openFloatingWindow: ({ content }) => {
    shown = content as CuQuestion
    const destroy = () => {}
    window = Object.assign(new EventEmitter(), { isDestroyed: () => false, destroy }) as never
    return window
  },
}))
const { placement, registerApprovalAnswers, showApproval } = await import('./approval.ts')
const { registerApprovalHandlers } = await import('../../records/approvals/index.ts')
const { report, request } = await import('../../../../test/request.ts')
registerApprovalAnswers()
registerApprovalHandlers()
afterEach(() => vi.restoreAllMocks())

test.each([
  ['has room at its right', { x: 100, y: 50, width: 800, height: 600 }, { x: 916, y: 66 }],
  ['reaches the right edge', { x: 900, y: 100, width: 700, height: 600 }, { x: 584, y: 100 }],
  ['fills the display', { x: 0, y: 25, width: 1600, height: 875 }, { x: 1284, y: 66 }],
  ['is low', { x: 100, y: 800, width: 800, height: 100 }, { x: 916, y: 734 }],
])('beside a window that %s', (_case, target, place) => {
  const workArea = { x: 0, y: 50, width: 1600, height: 850 }
  vi.spyOn(screen, 'getDisplayNearestPoint').mockReturnValue({ id: 7, workArea } as never)
  expect(placement(target)).toEqual({ ...place, width: 300, height: 150, displayId: 7 })
})

const target = { x: 0, y: 0, width: 400, height: 300 }
const payload = {
  iterationN: 3,
  actionType: 'left_click',
  actions: [
    { type: 'left_click', x: 1, y: 2 },
    { type: 'type', text: 'a "b"' },
    { type: 'key', key: 'Tab' },
    { type: 'type_ref', ref: 2, expect: 'Price', text: '68' },
  ],
  targetName: 'Notes',
  rationale: '',
  flags: [],
}

test.each([
  [{ type: 'type', text: 'Lunch?\n' }, 'type, pressing Return once: "Lunch?\n"'],
  [{ type: 'type', text: 'a\tb\r\nc\n' }, 'type, pressing Return 2 times and Tab once: "a\tb\r\nc\n"'],
  [
    { type: 'type_ref', expect: '', role: 'textbox', text: 'a\n' },
    'type into what has no name (textbox)\nIn place of: all that stands there\nText: "a\n"',
  ],
  [{ type: 'click_ref', expect: 'Delete — Carl', role: 'button' }, 'click "Delete — Carl" (button)'],
])('the question about %j says %j', (action, words) => {
  showApproval({ ...payload, actions: [action] }, target)
  expect(shown.steps).toEqual([words])
})

test('only the window that asks, and the shortcuts that could be had, answer a question', async () => {
  const held = new Map<string, () => void>()
  vi.spyOn(globalShortcut, 'register').mockImplementation((keys, press) => {
    if (keys.endsWith('Escape')) return false
    held.set(keys, press)
    return true
  })
  vi.spyOn(globalShortcut, 'unregister').mockImplementation(keys => void held.delete(keys))
  const sender = vi.spyOn(BrowserWindow, 'fromWebContents')
  const log = vi.spyOn(console, 'log')

  const first = showApproval(payload, target)
  expect(shown).toMatchObject({
    steps: [
      'click',
      'type "a "b""',
      'press Tab',
      'type into "Price"\nIn place of: all that stands there\nText: "68"',
    ],
    reason: '(no rationale)',
    shortcuts: { approve: 'Ctrl+Shift+Enter' },
  })
  expect(shown.shortcuts).not.toHaveProperty('decline')
  // What is typed can be a password.
  const [{ summary } = { summary: '' }] = await request('approvals:list')
  expect(summary).toBe('CU action approval — left_click (#3)')
  expect(log.mock.calls.join('\n')).not.toContain('a "b"')
  const second = showApproval(payload, target)
  expect(await first.decision).toBe('cancelled')

  sender.mockReturnValue(new EventEmitter() as Window)
  report('cu:approvalDecision', 'approve')
  sender.mockImplementation(() => window)
  report('cu:approvalDecision', 'yes' as never)
  expect(await request('approvals:pendingCount')).toBe(1)
  report('cu:approvalDecision', 'decline')
  expect(await second.decision).toBe('decline')
  expect([await request('approvals:pendingCount'), held.size]).toEqual([0, 0])

  const third = showApproval(payload, target)
  held.get('CommandOrControl+Shift+Return')?.()
  expect(await third.decision).toBe('approve')
})
