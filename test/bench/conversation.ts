/*
 * Prepares an application whose database already holds conversations of given lengths. A first
 * start brings the tables into being and saves the settings through the page, then quits; rows go
 * straight into SQLite, and a second start opens on them. Both insert functions also work while an
 * application is running on the same home, because they open a connection of their own that waits
 * up to five seconds for a lock.
 */
import { DatabaseSync } from 'node:sqlite'
import { startApp } from '../app.ts'
import { emptyHome, type Home } from '../home.ts'
import { startVendors } from '../vendors/index.ts'

/**
 * Starts an application with a chief, a model, and a conversation for each of these lengths. They are named
 * "c-<messages>".
 */
export async function appWithConversations(...lengths: readonly number[]) {
  const vendors = await startVendors()
  const home = emptyHome()
  const first = await startApp({ home })
  const { page } = await first.window()
  await page.evaluate(async baseUrl => {
    const { chief, providers } = window.tavik
    await chief.saveConfig({ onboardingComplete: true })
    const local = {
      vendor: 'lmstudio',
      name: 'Local',
      type: 'local',
      defaultModel: '',
      enabled: true,
    } as const
    await providers.add({ ...local, baseUrl })
  }, vendors.lmstudio.baseUrl)
  await first.quit()

  // Has to come after the first start, since the inserts create no tables themselves.
  for (const length of lengths) addConversation(home, length)
  const app = await startApp({ home })
  const main = await app.window()
  return {
    app,
    main,
    vendor: vendors.lmstudio,
    async end() {
      await app.quit()
      home.remove()
      vendors.stop()
    },
  }
}

export function addConversation(home: Home, length: number): void {
  const database = openDatabase(home)
  database
    .prepare("INSERT INTO chief_sessions (id, created_at, updated_at) VALUES (?, '2023-11-14', '2023-11-15')")
    .run(`c-${length}`)
  database.close()
  addMessages(home, `c-${length}`, 1, length)
}

/** Adds messages with these numbers, each a second later than the last. */
export function addMessages(home: Home, conversation: string, first: number, last: number): void {
  // Numbers 1 to 3 of "c-3" become "m-c-3-1" from the user, "m-c-3-2" from the assistant and
  // "m-c-3-3" from the user again. The query yields its first number before it compares with the
  // last, so at least one message is added even if `last` is smaller.
  const database = openDatabase(home)
  database
    .prepare(
      `WITH RECURSIVE n (i) AS (SELECT CAST(? AS INTEGER) UNION ALL SELECT i + 1 FROM n WHERE i < ?)
       INSERT INTO chief_conversations (id, session_id, role, content, input_mode, created_at)
       SELECT 'm-' || ? || '-' || i, ?, iif(i % 2, 'user', 'assistant'),
         'Message ' || i || char(10, 10) || '- with **two**' || char(10) || '- things in it', 'text',
         strftime('%Y-%m-%dT%H:%M:%fZ', 1700000000 + i, 'unixepoch')
       FROM n`,
    )
    .run(first, last, conversation, conversation)
  database.close()
}

/** The application may be writing at the same time. */
const openDatabase = (home: Home) =>
  new DatabaseSync(home.inside('DuvevOV/workspace/duvevov.db'), { timeout: 5000 })
