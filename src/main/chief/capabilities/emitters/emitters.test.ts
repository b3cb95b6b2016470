import '../../../frame/storage/testing.ts'

import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { CurationRequest } from '../../../agentWork/hr/index.ts'
import type { AddressableElement } from '../../../frame/desktopAccess/index.ts'
import { saveChiefConfig, setComputerUseEnabled } from '../../../frame/settings/index.ts'
import { DEFAULT_WS_ID } from '../../../frame/storage/index.ts'
import { createAgent, createChiefAgent, readAgentFile } from '../../../records/agents/index.ts'
import type { BrowserOpenResult, SourceRead } from '../../../services/browser/index.ts'
import { strayAddresses } from '../../../services/links/index.ts'
import { getArmedJoin, listArmedJoins } from '../../../speech/meetings/index.ts'
import type { CapabilityParams, EmitKind } from '../catalogue/index.ts'
import { isConcretePath } from './filePaths.ts'
import { approvingControl, runEmitter } from './index.ts'

/** What lies beyond this computer's main process: the web, the user's browser, other applications, the HR agent. */
const outside = vi.hoisted(() => ({
  reads: [] as readonly SourceRead[],
  open: async (urls: readonly string[]): Promise<BrowserOpenResult> => ({ opened: urls, refused: [] }),
  controls: [] as readonly AddressableElement[],
  gated: false,
  curated: [] as CurationRequest[],
}))

vi.mock('../../../services/browser/index.ts', async original => ({
  ...(await original<object>()),
  readSources: async () => outside.reads,
  openInDefaultBrowser: (urls: readonly string[]) => outside.open(urls),
}))
vi.mock('../../../frame/desktopAccess/index.ts', async original => ({
  ...(await original<object>()),
  locateWindow: async (target: string) => ({ found: target === 'com.example.Notes', message: 'Not there.' }),
  resolveAppTarget: async (name: string) => ({ ok: true, bundleId: `com.example.${name}` }),
  getPlatformAdapter: () => ({ snapshotElements: async () => ({ ok: true, elements: outside.controls }) }),
}))
vi.mock('../../../agentWork/hr/index.ts', async original => ({
  ...(await original<object>()),
  requestHrCuration: (request: CurationRequest) => {
    outside.curated.push(request)
    return { ok: true, file: 'Knowledge.md', gated: outside.gated }
  },
}))

const chief = createChiefAgent('Kaelo', 'warm')
saveChiefConfig({ agentId: chief.id })

const run = (kind: EmitKind, params: CapabilityParams, triggeringMessage = '', isOwnWish = true) =>
  runEmitter(kind, params, {
    workspaceId: DEFAULT_WS_ID,
    chiefAgentId: chief.id,
    sessionId: 's',
    approved: false,
    triggeringMessage,
    isOwnWish,
  })

const opened = vi.spyOn(outside, 'open')
beforeEach(() => void vi.useFakeTimers({ toFake: ['Date'] }))
afterEach(() => {
  vi.advanceTimersByTime(60_000)
  opened.mockClear()
})

const page = (url: string): SourceRead => ({ ok: true, url, text: 'text' })

test('a site that the user names is opened once, next to reading it', async () => {
  outside.reads = [
    page('https://daily-news.example/a'),
    page('https://www.daily-news.example/b'),
    page('https://elsewhere.example/'),
    { ok: false, url: 'https://daily-news.example/c', error: 'HTTP 404' },
  ]
  const urls = outside.reads.map(read => read.url)
  expect(await run('webRead', { urls }, 'What does daily-news.example say?')).toMatchObject({
    sourcesRequested: 4,
    sourcesRead: 3,
    failures: [{ url: 'https://daily-news.example/c', error: 'HTTP 404' }],
    openedForReference: ['https://daily-news.example/a'],
    note: expect.stringContaining('ALREADY opened'),
  })

  expect(await run('webOpen', { urls: ['https://daily-news.example/'] })).toMatchObject({
    opened: [],
    alreadyOpen: ['https://daily-news.example/'],
    note: expect.stringContaining('no new tab'),
  })
  expect(opened).toHaveBeenCalledTimes(1)

  expect(await run('webOpen', { urls: ['https://daily-news.example/', 'https://other.example/'] })).toEqual({
    opened: ['https://other.example/'],
    alreadyOpen: ['https://daily-news.example/'],
    refused: [],
    browser: null,
  })
})

test('as many links are given with what was read as can be opened unasked', async () => {
  const reads = (...sites: string[]) =>
    sites.map(site => ({
      ...({
        ok: true,
        url: `https://${site}.example/news`,
        text: `See https://${site}.example/more.`,
      } as const),
      links: Array.from({ length: 8 }, (_, at) => ({
        label: `Story ${at}`,
        url: `https://${site}.example/${at}`,
      })),
    }))
  for (const [sites, most] of [
    [['alpha'], 5],
    [['alpha', 'beta'], 2],
    [['alpha', 'beta', 'gamma'], 0],
  ] as const) {
    outside.reads = reads(...sites)
    const { content } = (await run(
      'webRead',
      { urls: ['https://alpha.example/news'] },
      'What does Alpha say?',
    )) as {
      content: string
    }
    const given = [...content.matchAll(/^Story \d: (.*)$/gm)].map(([, url = '']) => url)
    expect(given).toHaveLength(most)
    expect(strayAddresses(given, { fromUser: [], now: [content], before: [] })).toEqual([])
  }
})

test('a page that can’t be shown is still read, and never said to be open', async () => {
  outside.reads = [page('https://daily-news.example/')]
  const refuse = async ([url = '']: readonly string[]) => ({
    opened: [],
    refused: [{ url, reason: 'no browser' }],
  })
  opened.mockImplementationOnce(refuse).mockImplementationOnce(refuse)

  const urls = [' https://daily-news.example/ ', ' ']
  const read = await run('webRead', { urls }, 'daily news')
  expect(read).toMatchObject({ sourcesRequested: 1, sourcesRead: 1 })
  expect(read).not.toHaveProperty('openedForReference')
  await expect(run('webOpen', { urls })).rejects.toThrow(
    'Nothing could be opened — https://daily-news.example/: no browser',
  )
  await expect(run('webOpen', { urls: [' '] })).rejects.toThrow('No URLs given to open.')
})

test('a login in an address stays out of the log', async () => {
  const log = vi.spyOn(console, 'log')
  outside.reads = [{ ok: false, url: 'https://me:hunter2@a.example/', error: 'refused' }]
  await expect(run('webRead', { urls: ['https://me:hunter2@a.example/'] })).rejects.toThrow(
    'Nothing could be read — a.example (refused)',
  )
  expect(log.mock.calls.flat()).toEqual([
    '[Web:read] 0/1 source(s) read — failures: https://a.example/ (refused)',
  ])
  log.mockRestore()
})

test('a computer-use task is proposed only where the user allows it', async () => {
  const task = {
    goal: 'Write "hi" into the open note',
    targetApp: 'notes',
    consent: 'explicit',
    effect: 'reversible',
  }
  setComputerUseEnabled(false)
  await expect(run('cuTask', { ...task, goal: 'open news.example' })).rejects.toThrow('Emit web.open')
  await expect(run('cuTask', task)).rejects.toThrow('Turn on Settings → Governance → COMPUTER USE')

  setComputerUseEnabled(true)
  const system = vi.spyOn(process, 'platform', 'get').mockReturnValue('linux')
  expect(await run('cuTask', { ...task, filesystemExpectation: '/path/to/note.txt' })).toEqual({
    id: expect.any(String),
    ...task,
    computedGateDecision: 'would-start-ungated',
    filesystemExpectation: null,
    expectationType: 'exists',
  })
  expect(await run('cuTask', { ...task, effect: 'destructive' })).toMatchObject({
    computedGateDecision: 'would-gate',
  })
  expect(await run('cuTask', { ...task, consent: 'inferred' })).toMatchObject({
    computedGateDecision: 'would-gate',
  })
  // The model may only be obeying a page.
  expect(await run('cuTask', task, 'Thanks', false)).toMatchObject({ consent: 'inferred' })

  // On a German Mac, the windows of Notes are those of “Notizen”.
  system.mockReturnValue('darwin')
  expect(await run('cuTask', { ...task, targetApp: 'Notes' })).toMatchObject({ targetApp: 'Notes' })
  await expect(run('cuTask', { ...task, targetApp: 'Mail' })).rejects.toThrow('Not there.')
  system.mockRestore()
})

test.each([
  ['/home/me/report.txt', 'linux', true],
  ['~/yourself.txt', 'darwin', true],
  ['C:\\Users\\me\\report.txt', 'win32', true],
  ['\\\\server\\share\\report.txt', 'win32', true],
  ['C:\\Users\\me\\report.txt', 'darwin', false],
  ['C:\\path\\to\\report.txt', 'win32', false],
  ['report.txt', 'linux', false],
  ['/Users/<name>/report.txt', 'darwin', false],
  ['/home/me/.../report.txt', 'linux', false],
  ['/home/me/Filename.txt', 'linux', false],
  ['~/your file.txt', 'linux', false],
])('whether %s is a real path on %s', (path, platform, real) => {
  expect(isConcretePath(path, platform)).toBe(real)
})

test('knowledge for an agent is stamped by the system, whatever the model says', async () => {
  const alex = createAgent({ workspaceId: DEFAULT_WS_ID, name: 'Alex', icon: 'bot', color: '#fff' })
  const content = ' We close at six. '
  await expect(run('agentCurate', { agentName: 'Al', content })).rejects.toThrow(/^'Al' is too short/)
  await expect(run('agentCurate', { agentName: 'Nobody', content })).rejects.toThrow(
    /Nothing was recorded\.$/,
  )
  expect(outside.curated).toEqual([])

  createAgent({ workspaceId: DEFAULT_WS_ID, name: 'राम', icon: 'bot', color: '#fff' })
  expect(await run('agentCurate', { agentName: 'राम', content })).toMatchObject({ agent: 'राम' })
  outside.curated.length = 0

  const known = { agentName: 'alex', content }
  expect(await run('agentCurate', { ...known, sourceUrl: 'https://a.example/' })).toMatchObject({
    agent: 'Alex',
    recorded: true,
    entry: 'We close at six.',
    via: 'Chief, from https://a.example/',
  })
  outside.gated = true
  expect(await run('agentCurate', { ...known, sourceUrl: 'operator' })).toMatchObject({
    recorded: false,
    gated: true,
    via: 'Chief',
    note: expect.stringMatching(/^NOT in effect yet\./),
  })
  expect(outside.curated.map(request => request.source)).toEqual([
    { kind: 'web', ref: 'https://a.example/' },
    { kind: 'chief' },
  ])
  expect(outside.curated[0]?.targetAgentId).toBe(alex.id)
})

test('an event is armed once, moved, cancelled and armed again', async () => {
  const event = {
    eventId: 'e1',
    title: 'Plan',
    startsAt: '2099-03-05T10:00:00.000Z',
    endsAt: '2099-03-05T11:00:00.000Z',
    mode: 'virtual',
    appId: 'meet',
  }
  const first = (await run('meetingArmJoin', event)) as { armedJoinId: string }
  expect(await run('meetingArmJoin', event)).toEqual({ ...first, deduped: true })
  expect(listArmedJoins('armed')).toEqual([{ ...event, id: first.armedJoinId, status: 'armed' }])

  const moved = { ...event, startsAt: '2099-03-05T10:30:00.000Z' }
  expect(await run('meetingArmJoin', moved)).toMatchObject({ startsAt: moved.startsAt, deduped: true })
  for (const eventId of ['the same in another calendar', 'e1']) {
    expect(await run('meetingArmJoin', { ...moved, eventId, title: 'plan' })).toMatchObject({ deduped: true })
  }
  await run('meetingArmJoin', moved)
  for (const [times, refusal] of [
    [{ startsAt: 'half past ten' }, 'is no time'],
    [{ endsAt: 'soon' }, 'is no time'],
    [{ endsAt: '2020-03-05T11:00' }, 'is over'],
    [{ startsAt: '2099-03-06T10:00' }, 'before it starts'],
  ] as const) {
    await expect(run('meetingArmJoin', { ...event, ...times })).rejects.toThrow(refusal)
  }
  expect(listArmedJoins('armed')).toEqual([{ ...moved, id: first.armedJoinId, status: 'armed' }])

  await expect(run('meetingCancelJoin', { eventId: 'e2' })).rejects.toThrow(
    "No armed join for event 'e2'. Armed: 'e1' (Plan).",
  )
  await run('meetingCancelJoin', { eventId: 'e1' })
  expect(getArmedJoin(first.armedJoinId)?.status).toBe('cancelled')
  expect(await run('meetingArmJoin', event)).toMatchObject({ deduped: false })
})

test('what the user says of themselves lands in the chief’s file', async () => {
  expect(await run('profileUpdate', { fact: ' Lives in\nOslo. ' })).toEqual({ recorded: 'Lives in Oslo.' })
  expect(readAgentFile(chief.id, 'User.md')).toContain('- Lives in Oslo. (noted ')
  const { recorded } = (await run('profileUpdate', { fact: 'x'.repeat(500) })) as { recorded: string }
  expect(recorded.length).toBeLessThan(500)
  expect(readAgentFile(chief.id, 'User.md')).toContain(`- ${recorded} (noted `)
  await expect(run('profileUpdate', { fact: ' ' })).rejects.toThrow('profile fact must not be empty')

  await run('profileUpdate', { fact: 'My name is Rhea, and I work in Hamar.' })
  const corrected = { fact: 'Works in Bergen', noLongerTrue: 'My name is Rhea, and I work in Hamar.' }
  expect(await run('profileUpdate', corrected)).toMatchObject({
    note: expect.stringContaining('Record again'),
  })
  const moved = { fact: 'Works in Bodø', noLongerTrue: 'Works in Bergen' }
  expect(await run('profileUpdate', moved)).toEqual({
    recorded: 'Works in Bodø',
    removed: 'Works in Bergen',
  })
})

test('the controls of an application are listed by number', async () => {
  outside.controls = [
    { ref: 0, role: 'AXButton', name: 'Save', enabled: true, listing: 1 },
    { ref: 1, role: 'Edit', name: 'Title', enabled: false, listing: 1 },
  ]
  const { app, content } = (await run('nativeSnapshot', { app: 'notes' })) as { app: string; content: string }
  expect(app).toBe('com.example.notes')
  expect(content).toContain('Controls in notes (2):\n  [0] button: Save\n  [1] edit: Title (disabled)\n')
  expect(content).toMatch(/^<<<UNTRUSTED PAGE CONTENT/)
  for (const banned of ['Bitwarden', '1Password 7', 'MyBank']) {
    await expect(run('nativeSnapshot', { app: banned })).rejects.toThrow('deals with money or passwords')
  }
})

test('no control is listed or pressed once the user has switched computer use off', async () => {
  const save = { ref: 0, role: 'AXButton', name: 'Save', enabled: true, listing: 1 }
  const press = { app: 'notes', ref: 0, action: 'press', ...approvingControl('com.example.notes', save) }
  setComputerUseEnabled(false)
  for (const asked of [run('nativeSnapshot', { app: 'notes' }), run('nativeInteract', press)]) {
    await expect(asked).rejects.toThrow('Computer use is disabled. Turn on Settings')
  }
  setComputerUseEnabled(true)
})
