/*
 * Renders the whole `TaskSheet` on a stubbed `window.tavik` and checks what the sheet says and
 * what its buttons send. `show` stores a record and opens it, `push` plays a piece of a stream to
 * the listeners, and `press` invokes a control by its id. What the buttons request lands in
 * `calls` under a name. The record, the listeners and the recalled notes are module variables that
 * the stubs read when they are called, so a test can change them while the sheet is open.
 */
import { act } from 'react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { MemoryScope, RecallHit, Task, TaskStreamChunk } from '../../../../../contract/index.ts'
import { getControl, listControls } from '../../../../shared/index.ts'
import { render } from '../../../../shared/testing.tsx'
import { openTask } from '../openTask.ts'
import { TaskSheet } from './TaskSheet.tsx'

/**
 * A running task with the optional parts left empty. Its ids `t1`, `a1` and `p1` come back in the
 * requests that the tests expect.
 */
const record: Task = {
  id: 't1',
  workspaceId: 'ws-default',
  text: 'Compare lamps',
  status: 'running',
  agentId: 'a1',
  agentName: 'Mira',
  agentColor: '#fff',
  result: '',
  error: null,
  artifactPath: null,
  pipeline: null,
  createdAt: '2026-03-26T14:09:12.000Z',
  startedAt: null,
  completedAt: null,
  meta: { webSearchUsed: false, streaming: false, retries: 0, tokensUsed: 0 },
  projectId: 'p1',
  workflowRunId: null,
  workflowStepOrder: null,
  flagged: false,
  flagReason: null,
}

/**
 * What `tasks.get` answers at the moment it is asked. Assigning it tells the sheet nothing,
 * because the stubbed `onChanged` never calls its listener; the sheet finds out when it next reads
 * the record, for instance after a chunk.
 */
let stored: Task
const listeners = new Set<(chunk: TaskStreamChunk) => void>()
const calls = vi.fn()
/**
 * `afterEach` doesn't reset this, so a test that replaces it has to put the empty answer back.
 */
let remembered: (scope?: MemoryScope) => readonly Partial<RecallHit>[] = () => []
/**
 * Notes the request, then resolves with a fixed answer. A refusal is therefore an answer with `ok:
 * false`, not a rejected promise.
 */
const answering = (name: string, answer: unknown) => async (request: unknown) => {
  calls(name, request)
  return answer
}

beforeEach(() => {
  vi.stubGlobal(
    'ResizeObserver',
    class {
      observe() {}
      disconnect() {}
    },
  )
  // Only the agent `a1` exists; for another id the answer is null, which the sheet takes for a
  // deleted agent. Of the four ways to start work, only `generateImage` refuses.
  vi.stubGlobal('tavik', {
    agents: { get: async (id: string) => (id === record.agentId ? {} : null) },
    tasks: {
      get: async () => stored,
      list: async () => [],
      onChanged: () => () => {},
      flagIncorrect: answering('flagIncorrect', { ok: true }),
    },
    memoryVault: { recall: async (_query: string, _max: number, scope?: MemoryScope) => remembered(scope) },
    projects: { list: async () => [{ id: 'p1', clientId: 'c1' }] },
    trackB: {
      executePlatformTask: answering('executePlatformTask', { taskId: 't2', success: true }),
      generateVideo: answering('generateVideo', { ok: true, taskId: 't2' }),
      generateImage: answering('generateImage', { ok: false, friendlyMessage: 'Add a key first.' }),
      draftGenerationPrompt: answering('draft', { ok: true, taskId: 't2' }),
    },
    onTaskStream: (listener: (chunk: TaskStreamChunk) => void) => {
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
  })
})
afterEach(async () => {
  // Which task is open is kept outside the component, so the next test would otherwise begin with
  // this one. It comes before the stubs are removed, since the sheet may still use them while it
  // closes.
  await act(async () => openTask(null))
  vi.unstubAllGlobals()
  // Many tests compare the full list of calls, so one left over from an earlier test would make
  // them fail.
  calls.mockClear()
})

const push = (taskId: string, chunk: string, done = false) =>
  act(async () => {
    // Goes through a copy, because a listener may join or leave while it is called, and a `Set`
    // would also visit those that were just added.
    for (const listener of [...listeners]) listener({ taskId, chunk, done })
  })

/**
 * Returns a function, since the page goes on changing and `text()` has to read it anew. The spread
 * is shallow: a `meta` given here replaces the whole one, which is why the tests build theirs from
 * `record.meta`.
 */
async function show(task: Partial<Task>) {
  stored = { ...record, ...task }
  const { page } = await render(<TaskSheet />)
  await act(async () => openTask(stored.id))
  return () => page.textContent
}
/**
 * An id that isn't registered passes without a sound, so a test must also check what the press led
 * to. If the action rejects, so does `press`; the tests of refusals call `invoke` themselves for
 * that reason.
 */
const press = (id: string, input?: unknown) => act(async () => getControl(`taskDetail.${id}`)?.invoke(input))

test('an open sheet follows the stream and ends with what is stored', async () => {
  const text = await show({ status: 'pending' })
  await push('another', 'Not this. ')
  await push('t1', 'The first ')
  // The record says only now that the task runs, later than the stream.
  stored = { ...stored, status: 'running' }
  await push('t1', 'lamp')
  // `textContent` joins elements without a space, hence "STREAMINGThe". The words "The first "
  // came while the record still said `pending`, and must not be lost when it changes to `running`.
  expect(text()).toMatch(/LIVE.*STREAMINGThe first lamp/)

  // The stored result is longer than what was streamed, "The first lamp fits." against "The first
  // lamp", so the check below can tell which of them is shown.
  stored = { ...stored, status: 'done', result: 'The first lamp fits.', artifactPath: '/w/lamp.md' }
  await push('t1', '', true)
  expect(text()).toMatch(/DONE.*OutputThe first lamp fits\..*VIEW ARTIFACT/)
  expect(text()).not.toMatch(/STREAMING|Not this/)
})

test('a sheet tells of notes on the same matter, also those of the task’s own project', async () => {
  // The record names only the project `p1`. Its client `c1` has to come from the stubbed
  // `projects.list`.
  const own = { type: 'client', clientId: 'c1', projectId: 'p1' }
  // Answers a search with a scope differently from one without, and puts the scope into the
  // excerpt. The text of the sheet thus also proves which scope was asked for.
  remembered = scope =>
    scope
      ? [{ filePath: '/a', title: 'Lamps of Meier', relevantExcerpt: JSON.stringify(scope), score: 2 }]
      : [{ filePath: '/b', title: 'Lamps', relevantExcerpt: '', score: 1 }]
  const text = await show({ status: 'done' })
  expect(text()).toContain(`LAMPS OF MEIER${JSON.stringify(own)}LAMPS`)
  remembered = () => []
})

test('a task opened in the middle has its text from the beginning', async () => {
  // Opening and closing leaves `TaskSheet` mounted with no task. The first chunk arrives in that
  // state and must still be there when the task is opened again.
  const text = await show({})
  await act(async () => openTask(null))
  await push('t1', 'The first ')
  await act(async () => openTask('t1'))
  expect(text()).toContain('STREAMINGThe first')
  await push('t1', 'lamp')
  // The stream ends, but the stored record still says `running` with an empty result. The gathered
  // text has to stay until there is something to replace it.
  await push('t1', '', true)
  expect(text()).toContain('The first lamp')
})

const image = { ...record.meta, outputType: 'image' }

// The last column lists the ids of the buttons without their prefix, separated by spaces; empty
// means none beyond the three that are always there. The two media rows are flagged, which takes
// the `flag` button away and leaves the one for the file. The path with backslashes and a capital
// ending must still count as a video.
test.each<[string, Partial<Task>, string]>([
  ['running', {}, 'abort-task'],
  ['done', { status: 'done' }, 'flag'],
  ['flagged', { status: 'done', flagged: true }, ''],
  ['failed', { status: 'error' }, 'retry'],
  ['failed in a workflow', { status: 'error', workflowRunId: 'r', meta: image }, ''],
  ['failed in a service', { status: 'error', meta: { ...record.meta, providerUsed: 'platform:x' } }, ''],
  ['drafted', { status: 'draft', result: 'A fox', meta: image }, 'generate refine ctrl'],
  ['being drafted', { status: 'draft', meta: image }, 'abort-task'],
  ['a video', { status: 'done', flagged: true, artifactPath: 'C:\\w\\a.MP4' }, 'open-in-finder'],
  ['a picture', { status: 'done', flagged: true, artifactPath: '/w/a.png' }, 'open-in-finder-3'],
])('what can be done with a task: %s', async (_, task, offered) => {
  await show(task)
  const ids = listControls().map(({ id }) => id.replace('taskDetail.', ''))
  const always = ['on-close', 'on-close-2', 'copy-output']
  // Both sides are sorted, as the order in which controls register is of no interest. `''.split('
  // ')` gives one empty string, which the filter drops, so an empty column means an empty list.
  expect(ids.filter(id => !always.includes(id)).toSorted()).toEqual(
    offered.split(' ').filter(Boolean).toSorted(),
  )
  expect(ids).toEqual(expect.arrayContaining(always))
})

const origin = { agentId: 'a1', projectId: 'p1' }
const again = { ...origin, instruction: 'Compare lamps' }

test.each<[string, Partial<Task>, unknown[]]>([
  [
    'a video with its picture',
    { meta: { ...image, outputType: 'video', sourceImagePath: '/w/a.png', durationSeconds: 4 } },
    ['generateVideo', { ...again, sourceImagePath: '/w/a.png', durationSeconds: 4 }],
  ],
  [
    'a refined draft with the one before',
    { meta: { ...image, isDraft: true, refinementContext: 'A fox', wish: 'For the flyer' } },
    ['draft', { ...again, outputType: 'image', refinementContext: 'A fox', wish: 'For the flyer' }],
  ],
])('retry repeats %s', async (_, task, call) => {
  await show({ status: 'error', ...task })
  await press('retry')
  // Compares the whole list, so a second order for one press would fail here too.
  expect(calls.mock.calls).toEqual([call])
})

test('what a task has changed in services is named, and done again only after a question', async () => {
  const changed = ['“create_draft” (to: "ann@example.org") was carried out in Gmail.']
  const place = { platformId: 'gmail', platformCredentialId: 'c1' }
  const meta = { ...record.meta, ...place, providerUsed: 'platform:gmail', changed }
  const text = await show({ status: 'error', error: 'No mail was found.', meta })
  expect(text()).toContain(`Changed${changed[0]}`)
  // With something in `changed`, this press only opens the question. The order goes out with
  // `repeat.confirm`, a control of the `Confirmation`.
  await press('retry')
  expect(calls).not.toHaveBeenCalled()
  await press('repeat.confirm')
  expect(calls.mock.calls).toMatchObject([
    ['executePlatformTask', { instruction: 'Compare lamps', ...place }],
  ])
})

test('a task that may have changed something isn’t said to have only read, and shows what it sent', async () => {
  const sent = [{ title: '“send_mail” in Our mail', fields: [{ label: 'body', value: 'We accept.' }] }]
  // An empty `changed` alone would read as "only read". `unanswered` has to prevent that sentence.
  const meta = { ...record.meta, changed: [], unanswered: 'It may have been carried out.', sent }
  const text = await show({ status: 'error', error: 'The service had a fault.', meta })
  expect(text()).toContain('It may have been carried out.')
  expect(text()).not.toContain('only read')
  expect(text()).toContain('Asked forbodyWe accept.')
})

test('a released video prompt keeps the length and shape that were asked for', async () => {
  const form = { durationSeconds: 5, aspectRatio: '9:16' }
  const meta = { ...image, outputType: 'video', ...form }
  await show({ status: 'draft', result: 'Waves at dawn', meta })
  await press('generate')
  expect(calls.mock.calls).toEqual([
    ['generateVideo', { ...origin, instruction: 'Compare lamps', prompt: 'Waves at dawn', ...form }],
  ])
})

test('what is made of a refined draft is called what was asked for first', async () => {
  const meta = { ...image, outputType: 'video', refinementContext: 'A fox', wish: 'For the flyer' }
  await show({ status: 'draft', text: 'At night', result: 'A fox at night', meta })
  await press('generate')
  // The instruction is the first wish, not the task's own text "At night", which was only the last
  // refinement.
  const order = { ...origin, instruction: 'For the flyer', prompt: 'A fox at night' }
  expect(calls.mock.calls).toEqual([['generateVideo', order]])
})

test('a sheet that is closed while its work begins stays closed', async () => {
  await show({ status: 'draft', result: 'Waves at dawn', meta: { ...image, outputType: 'video' } })
  await act(async () => {
    // `void` leaves the promise running, so the sheet is closed before the order is answered. The
    // new task `t2` must then not open it again.
    void getControl('taskDetail.generate')?.invoke()
    openTask(null)
  })
  expect(calls).toHaveBeenCalled()
  // A closed dialog may remain in the document under an inert parent, so only one without such a
  // parent counts as open.
  expect(document.querySelector(':not([inert]) > [role=dialog]')).toBeNull()
})

test('a refusal is shown in the sheet, and told to whoever pressed the button', async () => {
  const text = await show({ status: 'draft', result: 'A red fox', meta: image })
  await act(async () => {
    await expect(getControl('taskDetail.generate')?.invoke()).rejects.toThrow('Add a key first.')
  })
  expect(calls).toHaveBeenCalledWith('generateImage', {
    ...origin,
    instruction: 'Compare lamps',
    prompt: 'A red fox',
  })
  expect(text()).toContain('Add a key first.')
})

test.each([
  ['a failed task', { status: 'error', error: 'Overloaded' }, 'retry', 'Overloaded'],
  ['a draft', { status: 'draft', result: 'A red fox', meta: image }, 'generate', 'A red fox'],
] as const)(
  '%s whose agent was deleted stays as it is, and says who can do it',
  async (_case, task, id, kept) => {
    // The record keeps the name "Mira" though its agent is gone, and the message takes the name
    // from there. Nothing may be ordered, and the text of the task must stay beside the message.
    const text = await show({ ...task, agentId: 'gone' })
    const why = 'Mira was deleted. Give this to another agent, in the bar above the tasks.'
    await act(async () => {
      await expect(getControl(`taskDetail.${id}`)?.invoke()).rejects.toThrow(why)
    })
    expect(calls).not.toHaveBeenCalled()
    expect(text()).toContain(why)
    expect(text()).toContain(kept)
  },
)

test('a flag takes its reason along, or none', async () => {
  await show({ status: 'done' })
  // Spaces around a reason are cut off, and a reason of only spaces becomes null. The second round
  // finds the button again because the stub answers without marking `stored` as flagged.
  for (const reason of [' Wrong lamp ', ' ']) {
    await press('flag')
    await press('reason-optional', reason)
    await press('submit')
  }
  const flagged = { taskId: 't1', agentId: 'a1' }
  expect(calls.mock.calls).toEqual([
    ['flagIncorrect', { ...flagged, reason: 'Wrong lamp' }],
    ['flagIncorrect', { ...flagged, reason: null }],
  ])
})
