import { expect, expectTypeOf, test } from 'vitest'
import type { Agent, OkResult, Pushes, Reports, Requests, WorkspaceProgress } from '../contract/index.ts'
import type { approval } from './approval.ts'
import type { Member, Table } from './members.ts'
import type { orb } from './orb.ts'
import { type Bridge, page } from './page.ts'
import type { question } from './question.ts'

const isMember = (entry: Member | Table): entry is Member => typeof entry.kind === 'string'

type ChannelsIn<T> = T extends { readonly channel: infer C extends string }
  ? C
  : { [K in keyof T]: ChannelsIn<T[K]> }[keyof T]

const membersOf = (entry: Member | Table): Member[] =>
  isMember(entry) ? [entry] : Object.values(entry).flatMap(membersOf)

test('no two members share a channel', () => {
  const channels = membersOf(page)
    .filter(({ kind }) => kind !== 'removal')
    .map(({ channel }) => channel)
  expect(channels.filter((channel, index) => channels.indexOf(channel) !== index)).toEqual([])
})

test('every channel of the contract has a member', () => {
  type Channel = keyof Requests | keyof Reports | keyof Pushes
  expectTypeOf<
    Exclude<
      Channel,
      ChannelsIn<typeof page | typeof orb | typeof approval | typeof question> | 'renderer:ack'
    >
  >().toBeNever()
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
