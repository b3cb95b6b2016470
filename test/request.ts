import type { WebContents } from 'electron'
import type { Reports, Requests } from '../src/contract/index.ts'
import { admitPage } from '../src/main/frame/messages/index.ts'
import { receive } from '../src/shell/ipc-main.ts'

type Sender = Parameters<typeof receive>[0]
type Reply = { readonly result: unknown } | { readonly error: string }

const page = { mainFrame: { parent: null } } as Sender
admitPage(page as unknown as WebContents)

/** Sends a request to a channel as a page does, for unit tests. Its handler has to be registered. */
export function request<C extends keyof Requests>(
  channel: C,
  ...args: Parameters<Requests[C]>
): Promise<Awaited<ReturnType<Requests[C]>>> {
  return new Promise((resolve, reject) => {
    const post = (_kind: unknown, _id: unknown, reply: unknown) => {
      const answer = reply as Reply
      if ('error' in answer) reject(new Error(answer.error))
      else resolve(answer.result as Awaited<ReturnType<Requests[C]>>)
    }
    receive(page, { post }, ['invoke', channel, args, 1])
  })
}

/** Sends a report as a page does, for unit tests. */
export function report<C extends keyof Reports>(channel: C, ...args: Parameters<Reports[C]>): void {
  receive(page, { post() {} }, ['send', channel, args])
}
