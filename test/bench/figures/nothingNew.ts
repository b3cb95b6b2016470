import { setTimeout as sleep } from 'node:timers/promises'
import { emptyHome } from '../../home.ts'
import { serve } from '../../services/serve.ts'
import { replaceAddresses } from '../../vendors/index.ts'
import { type Figure, timed } from '../figure.ts'
import { mainModules } from '../mainModules.ts'

type Accounts = typeof import('../../../src/main/services/connections/credentials.ts')
type Secrets = typeof import('../../../src/main/services/connections/secrets.ts')
type Storage = typeof import('../../../src/main/frame/storage/index.ts')
type Poller = typeof import('../../../src/main/agentWork/workflows/events/poller.ts')
type Workflows = typeof import('../../../src/main/agentWork/workflows/store/workflows.ts')

const WORKFLOWS = 100
const KNOWN_EVENTS = 100_000

export default {
  name: 'A look at what 100 workflows watch, with 100,000 known events and nothing new, against the bare requests',
  limit: 1.5,
  rounds: 7,
  async prepare() {
    const events = Array.from({ length: 20 }, (_, at) => ({ id: `event-${at}`, subject: 'Meeting' }))
    const graph = await serve(async () => {
      // The delay of a server nearby.
      await sleep(20)
      return Response.json({ value: events })
    })
    replaceAddresses({ 'microsoft-graph': graph })
    const home = emptyHome()
    const { load, end } = await mainModules(home)
    const { pollOnce } = await load<Poller>('workflows/events/poller.ts')
    const { db } = await load<Storage>('storage/index.ts')
    await watchEvents(load)
    // The first time only stores what is there already.
    await pollOnce()
    db.run(
      `WITH RECURSIVE n (i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < ?)
       INSERT INTO connector_seen_events (id, workflow_id, event_id, seen_at)
       SELECT workflows.id || i, workflows.id, 'former-' || i, '2026-01-01' FROM n, workflows`,
      [KNOWN_EVENTS / WORKFLOWS],
    )
    return {
      ours: () =>
        timed(async () => {
          const problems = await pollOnce()
          if (problems.length > 0) throw new Error(problems[0])
        }),
      bare: () =>
        timed(async () => {
          for (let i = 0; i < WORKFLOWS; i++) await (await fetch(`${graph}/v1.0/me/events`)).json()
        }),
      async end() {
        await end()
        home.remove()
      },
    }
  },
} satisfies Figure

/** Creates workflows that watch the calendar of one account. */
async function watchEvents(load: Awaited<ReturnType<typeof mainModules>>['load']): Promise<void> {
  const { addPlatformCredential } = await load<Accounts>('connections/credentials.ts')
  const { setPlatformCredentialData } = await load<Secrets>('connections/secrets.ts')
  const { createWorkflow, setExternalTrigger } = await load<Workflows>('workflows/store/workflows.ts')
  const { id: accountId } = addPlatformCredential({
    workspaceId: 'ws-default',
    platformId: 'microsoft_365',
    platformName: 'Microsoft 365',
    platformIcon: '',
    category: 'productivity',
    authType: 'oauth2',
    alias: 'Mine',
  })
  const expiresAt = new Date(Date.now() + 3_600_000).toISOString()
  setPlatformCredentialData(accountId, { accessToken: 'token', expiresAt })
  for (let i = 0; i < WORKFLOWS; i++) {
    const { id } = createWorkflow({ name: `Watch ${i}` })
    const productId = 'microsoft_365'
    setExternalTrigger(id, accountId, {
      capabilitySource: 'rest',
      capabilityName: 'me.events.list',
      productId,
    })
  }
}
