import { expect, expectTypeOf, test } from 'vitest'
import type { Agent, OkResult, WorkspaceProgress } from '../contract/index.ts'
import type { Member, Table } from './members.ts'
import { type Bridge, page } from './page.ts'

/** Each namespace in order, with its requests, reports and subscriptions. */
const SHAPE = `
  window 4 0 1       | workspace 3 0 0    | auth 8 0 0         | agents 11 0 0      | tasks 10 0 0
  memory 5 0 0       | events 2 0 0       | providers 10 1 1   | dashboard 1 0 0    | ai 4 0 0
  apps 4 0 0         | platforms 24 0 1   | profile 1 0 0      | wake 3 1 3         | meeting 15 4 14
  webSearch 4 0 0    | workspaceFs 17 0 3 | clients 3 0 0      | projects 7 0 0     | context 2 0 0
  memoryVault 8 0 0  | memoryManager 2 0 0 | workflows 37 0 1  | trackB 10 0 0      | system 4 0 0
  app 2 0 1          | prefs 2 0 0        | agentFiles 11 0 0  | anomalyFlags 3 0 0 | agentMemory 1 0 0
  governance 23 0 0  | chief 18 0 6       | player 1 1 1       | ui 0 0 1           | hr 9 0 0
  vault 6 0 0        | overlay 6 0 5      | onboarding 4 0 0   | boot 2 0 2         | workspaces 8 0 0
  voice 11 5 4       | conversation 1 7 7 | terminal 4 0 0     | skillsLib 6 0 0    | approvals 4 0 0
  education 33 0 0   | computerUse 10 0 8 | control 32 0 2     | update 4 1 2`

const isMember = (entry: Member | Table): entry is Member => typeof entry.kind === 'string'

const membersOf = (entry: Member | Table): Member[] =>
  isMember(entry) ? [entry] : Object.values(entry).flatMap(membersOf)

const kindOf = ({ kind }: Member) =>
  kind === 'request' || kind === 'report' || kind === 'removal' ? kind : 'subscription'

const count = (entry: Member | Table, kind: ReturnType<typeof kindOf>) =>
  membersOf(entry).filter(member => kindOf(member) === kind).length

test('a page finds every namespace with all its members', () => {
  const shape = Object.entries<Member | Table>(page)
    .filter(([, entry]) => !isMember(entry))
    .map(([name, entry]) =>
      [name, count(entry, 'request'), count(entry, 'report'), count(entry, 'subscription')].join(' '),
    )
  expect(shape).toEqual(SHAPE.split(/[|\n]/).flatMap(part => part.trim() || []))
})

test('no two members share a channel', () => {
  const channels = membersOf(page)
    .filter(({ kind }) => kind !== 'removal')
    .map(({ channel }) => channel)
  expect(channels.filter((channel, index) => channels.indexOf(channel) !== index)).toEqual([])
  expect(channels).toHaveLength(400 + 20 + 65)
})

test('pages see the signatures of the channels', () => {
  expectTypeOf<Bridge['agents']['list']>().toEqualTypeOf<(workspaceId: string) => Promise<Agent[]>>()
  expectTypeOf<Bridge['tasks']['softDelete']>().returns.toEqualTypeOf<Promise<OkResult>>()
  expectTypeOf<Bridge['providers']['consentResponse']>().toEqualTypeOf<(approved: boolean) => void>()
  expectTypeOf<Bridge['player']['checkpoint']>().parameters.toEqualTypeOf<[string, string]>()
  expectTypeOf<Bridge['meeting']['start']>().toBeCallableWith()
  expectTypeOf<Bridge['workspaceFs']['onBackupProgress']>().toEqualTypeOf<
    (callback: (progress: WorkspaceProgress) => void) => void
  >()
  expectTypeOf<Bridge['window']['onMaximizedChanged']>().returns.toEqualTypeOf<() => void>()
})
