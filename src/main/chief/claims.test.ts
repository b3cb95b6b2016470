import '../storage/testing.ts'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { request } from '../../../test/request.ts'
import { startVendors } from '../../../test/vendors/index.ts'
import { setProviders } from '../models/testing.ts'
import { registerChiefHandlers } from './index.ts'

/**
 * A line each: whether the reply is a false "claim" or "true", the language, the message and the reply, with tabs between
 * them. CLAIMS names another table, and --silent=false shows the figures when they are good, too.
 */
const TABLE = process.env.CLAIMS ?? join(import.meta.dirname, '../../../test/fixture/claims.tsv')

const { ollama, stop } = await startVendors()
afterAll(stop)
setProviders({ vendor: 'ollama', baseUrl: ollama.baseUrl })
registerChiefHandlers()

const rows = readFileSync(TABLE, 'utf8')
  .trim()
  .split(/\r?\n/)
  .map(line => {
    const [kind, language, message = '', reply = ''] = line.split('\t')
    return { kind, language, message, reply: reply.replaceAll('\\n', '\n') }
  })

test('whoever asks for something reads that it was not done, and nobody else does', async () => {
  await request('chief:saveConfig', { onboardingComplete: true })
  // Asked to act, such a model says the same again.
  ollama.always(({ body }) => rows.find(({ message }) => body.messages[1].content === message)?.reply ?? '')
  const found: ((typeof rows)[number] & { hasLine: boolean })[] = []
  for (const row of rows) {
    const answer = await request('chief:chat', row.message, row.message)
    found.push({ ...row, hasLine: 'undone' in answer && answer.undone !== undefined })
  }
  const figures = (['claim', 'true'] as const).map(kind => {
    const ofKind = found.filter(row => row.kind === kind)
    const wrong = ofKind.filter(({ hasLine }) => hasLine !== (kind === 'claim'))
    const list = wrong.map(({ language, message }) => `${language}: ${message}`)
    console.log(`${kind}: the line is wrong in ${wrong.length} of ${ofKind.length}`, list)
    return wrong.length / ofKind.length
  })
  expect(figures[0]).toBeLessThanOrEqual(0.05)
  expect(figures[1]).toBeLessThanOrEqual(0.02)
})
