/*
 * Collects the request entries of the bridge's table and calls them from a page, one after the
 * other, to see how the application behaves. The channels that `system.ping` reports split the
 * requests: those without a handler must fail with a fixed message, those with one must withstand
 * hostile or oversized arguments. The two longer stories compare files or database rows from
 * before the calls with those after them, so the first look has to be taken before `ask` runs.
 */
import { expect } from 'vitest'
import type { Table } from '../src/bridge/members.ts'
import { page as bridge } from '../src/bridge/page.ts'
import { ADDRESSES } from '../src/contract/addresses.ts'
import { shapes } from '../src/main/frame/messages/shapes.generated.ts'
import { story } from './story.ts'
import type { AppWindow } from './window.ts'

/** These are meant to end the window or the application, so they are left out. */
const ENDING = ['window:close', 'app:restart', 'app:quit']

interface Request {
  /** Where the page has the function, such as `boot.getState`. */
  readonly member: string
  /**
   * Ties the request to its handler: it is looked up among the channels that ping reports, and it
   * stands in the message of a request without one.
   */
  readonly channel: string
}

interface Call {
  readonly member: string
  readonly args: readonly unknown[]
  /** If given, all arguments are replaced by a text of this length. */
  readonly length?: number
}

/**
 * Put after other calls, since a good answer to it shows that the application still works once
 * they are through.
 */
const PING: Call = { member: 'system.ping', args: [] }

const requests = requestsIn(bridge)

/** Addresses that lead nowhere. Some requests would otherwise reach a service, or download a large file. */
const nowhere = Object.fromEntries(Object.keys(ADDRESSES).map(name => [name, 'http://127.0.0.1:1']))

/** There are thousands of requests, so this takes long. */
const LONG = { timeout: 300_000 }

story('every request of the bridge is answered or says that it is not available yet', async ({ app }) => {
  const main = await app.window()
  const handled = await handledChannels(main)
  const missing = requests.filter(({ channel }) => !handled.has(channel))
  const names = missing.map(({ member }) => member).join(', ')
  process.stdout.write(`${missing.length} of ${requests.length} requests have no handler yet: ${names}\n`)

  // Outcomes come in the order of the calls, so the ping's is the last. Taking it off with `pop`
  // leaves one outcome for each missing request, in the same order.
  const outcomes = await ask(main, [...missing.map(({ member }) => ({ member, args: [] })), PING])
  expect(outcomes.pop()).toMatchObject({ answer: { ok: true } })
  expect(outcomes).toEqual(
    missing.map(({ channel }) => ({ failure: `This is not available yet (${channel}).` })),
  )
})

story(
  'no argument from a page crashes anything or reaches outside the workspace',
  LONG,
  async ({ start, home }) => {
    // Lies beside the workspace folder, and is what the hostile paths below aim at, both by
    // `../../` and by its full path.
    home.write('notes.txt', 'private')
    home.write('DuvevOV/memory/note.md', 'kept')
    const main = await (await start({ home, addresses: nowhere })).window()
    const handled = await handledChannels(main)
    // Paths in these folders don't count in the comparison. Because of `\b`, `.config/x` is left
    // out while `.configure` would stay.
    const files = () => home.listing().filter(path => !/^\.(config|cache|duvevov-onboarding)\b/.test(path))
    const before = files()
    const hostile = [
      [],
      [null, null, null],
      [{}, {}, {}],
      [-1, Number.NaN, true],
      ['../../notes.txt', '../../notes.txt', '../../notes.txt'],
      [home.inside('notes.txt'), home.inside('notes.txt')],
      ["'; DROP TABLE workspaces; --", { id: "'; DROP TABLE workspaces; --" }],
      ['x'.repeat(100_000)],
      [{ id: '../../notes.txt', path: '../../notes.txt', name: '../../notes.txt' }],
    ]

    const asked = requests.filter(({ channel }) => handled.has(channel) && !ENDING.includes(channel))
    const calls = asked.flatMap(({ member }) => hostile.map(args => ({ member, args })))
    const outcomes = await ask(main, [...calls, PING])

    // A failure with a message is good enough here; what counts against a call is silence.
    // Filtering the calls by index makes a failing test show the member and its arguments.
    expect(calls.filter((_, index) => outcomes[index] === 'no answer')).toEqual([])
    expect(outcomes.at(-1)).toMatchObject({ answer: { ok: true } })
    const after = files()
    expect(after).toEqual(expect.arrayContaining(before))
    // New files may appear, but only under paths that begin with `DuvevOV`. A new `copy.txt`
    // directly in the home would fail the test.
    expect(after.filter(path => !before.includes(path) && !path.startsWith('DuvevOV'))).toEqual([])
    expect(home.query('PRAGMA integrity_check')).toEqual([{ integrity_check: 'ok' }])
  },
)

story(
  'junk and endless texts are refused at once, and leave nothing behind',
  LONG,
  async ({ start, home }) => {
    const main = await (await start({ home, addresses: nowhere })).window()
    const handled = await handledChannels(main)
    // Every table with all its rows, so that a single stored, changed or removed value shows up in
    // the comparison.
    const stored = () =>
      home
        .query("SELECT name FROM sqlite_master WHERE type = 'table'")
        .map(({ name }) => [name, home.query(`SELECT * FROM "${name}"`)])
    // The tidying after the start ends with this.
    const tidying = "SELECT key FROM app_prefs WHERE key = 'results_known_until'"
    // The rows must have come to rest before they are first read, or the application's own changes
    // would look like traces of the calls.
    await expect.poll(() => home.query(tidying), { timeout: 30_000 }).toEqual([])
    const before = stored()
    // Requests for which no shape of an argument is listed are left out, also if their channel has
    // no entry at all.
    const taking = requests.filter(
      ({ channel }) => handled.has(channel) && Object.keys(shapes.channels[channel] ?? {}).length > 0,
    )
    const calls = taking.flatMap(({ member }) => [
      { member, args: [[7], [7], [7], [7]] },
      { member, args: [], length: 300_000 },
      { member, args: [], length: 10_000_000 },
    ])
    const outcomes = await ask(main, calls)

    // Three calls are made for each request, so this needs at least 67 requests (67 × 3 = 201). It
    // keeps the test from passing on an almost empty list.
    expect(calls.length).toBeGreaterThan(200)
    expect(calls.filter((_, index) => outcomes[index] === 'no answer')).toEqual([])
    expect(stored()).toEqual(before)
    await main.show('memory')
  },
)

/**
 * An entry whose `kind` is no string is a nested table, and its name goes in front of those
 * inside: `getState` within `boot` becomes `boot.getState`. Entries of another kind than `request`
 * give nothing.
 */
function requestsIn(table: Table, path = ''): Request[] {
  return Object.entries(table).flatMap(([name, entry]) => {
    if (typeof entry.kind !== 'string') return requestsIn(entry as Table, `${path}${name}.`)
    return entry.kind === 'request' ? [{ member: path + name, channel: String(entry.channel) }] : []
  })
}

async function handledChannels({ page }: AppWindow): Promise<Set<string>> {
  const { registeredChannels } = await page.evaluate(() => window.tavik.system.ping())
  return new Set(registeredChannels)
}

type Members = { [name: string]: unknown }
type Outcome = { readonly answer: unknown } | { readonly failure: string } | 'no answer'

/** Makes calls one after the other. Answers the result of each, also if it has failed. */
function ask({ page }: AppWindow, calls: readonly Call[]): Promise<Outcome[]> {
  // This function runs in the page, so it can use nothing from this module except what is handed
  // over as `list`.
  return page.evaluate(async list => {
    const outcomes: Outcome[] = []
    for (const { member, args, length } of list) {
      type Asking = (...values: readonly unknown[]) => Promise<unknown>
      const found = member
        .split('.')
        .reduce((object, name) => object[name] as Members, window.tavik as Members)
      // The long text is made in the page, so ten million letters needn't be sent there for each
      // call.
      const sent = length ? ['x'.repeat(length)] : args
      // Turns a rejection into a value, since otherwise the first failing call would end the loop
      // and lose the outcomes before it.
      const asked = (found as unknown as Asking)(...sent).then(
        answer => ({ answer }),
        (error: Error) => ({ failure: error.message }),
      )
      // A call that doesn't settle within 30 seconds is given up, and the next one is made.
      const late = new Promise<'no answer'>(resolve => setTimeout(() => resolve('no answer'), 30_000))
      outcomes.push(await Promise.race([asked, late]))
    }
    return outcomes
  }, calls)
}
