import { useEffect } from 'react'
import type { ListedCredential } from '../../../../../../contract/index.ts'
import { DEFAULT_WS_ID } from '../../../../../../contract/workspace.ts'
import { useLatest, useRequest } from '../../../../../shared/index.ts'
import { useKept } from '../../kept.tsx'

const CONNECTIONS_CHANGED_EVENT = 'tavik:connections-changed'

/** For the parts of the window that show connections, too. */
export const notifyConnectionsChanged = (): void =>
  void window.dispatchEvent(new Event(CONNECTIONS_CHANGED_EVENT))

/** What is known of a connection besides its record, for as long as the drawer is open. */
export interface Noted {
  readonly testing?: boolean
  readonly underWay?: 'verifying' | 'signing in'
  /** What its last test or sign-in, or the check in the background, has answered. */
  readonly answer?: { readonly works: boolean; readonly text: string }
  /** When it failed last, and whether the user has seen it. */
  readonly failedAt?: string
  readonly dismissed?: boolean
  /** What its own MCP server has answered. */
  readonly toolCount?: number
  readonly mcpError?: string | null
  readonly needsOAuth?: boolean
  /** Where the user has to register a client by hand, and what they have entered of it. */
  readonly needsClientAt?: string | null
  readonly clientId?: string
  readonly clientSecret?: string
}

export type Connections = ReturnType<typeof useConnections>

/** The connections and how they fare. */
export function useConnections() {
  const { value, error, again } = useRequest(() => window.tavik.platforms.list(DEFAULT_WS_ID))
  const [notes, setNotes] = useKept<Readonly<Record<string, Noted>>>('connections.notes', {})
  const note = (id: string, noted: Noted) => setNotes(last => ({ ...last, [id]: { ...last[id], ...noted } }))
  const latest = useLatest({ note, again })

  useEffect(
    () =>
      window.tavik.platforms.onValidityChanged(change => {
        const answer = change.isValid ? undefined : { works: false, text: change.error }
        latest.current.note(change.credId, { answer })
        void latest.current.again()
      }),
    [latest],
  )

  useEffect(() => {
    for (const connection of value ?? []) {
      const failedAt = failureOf(connection)
      if (failedAt && failedAt !== notes[connection.id]?.failedAt) {
        latest.current.note(connection.id, { failedAt, dismissed: false })
      }
    }
  }, [value, notes, latest])

  async function test(id: string) {
    note(id, { testing: true, answer: undefined, mcpError: null })
    const answer = await window.tavik.platforms.test(id).catch(failed)
    const text = answer.success ? answer.message : answer.error
    note(id, { testing: false, answer: { works: answer.success, text } })
    await again()
    return answer
  }

  /** With the client that is stored: some vendors show its secret only once. */
  async function signInAgain(id: string) {
    note(id, { underWay: 'signing in', answer: undefined })
    const answer = await window.tavik.platforms.reauthorizeOAuth(id).catch(failed)
    const text = answer.success ? `Signed in as ${answer.userEmail}` : answer.error
    await again()
    note(id, {
      underWay: undefined,
      answer: { works: answer.success, text },
      // What has failed were the old credentials.
      ...(answer.success && { failedAt: undefined }),
    })
    return answer
  }

  return {
    value,
    error,
    again,
    test,
    signInAgain,
    note,
    noteOf: (id: string): Noted => notes[id] ?? {},
    /** Once new credentials are stored: what is known is of the old ones. */
    forget: (id: string) => setNotes(last => ({ ...last, [id]: {} })),
  }
}

const failed = (reason: Error) => ({ success: false as const, error: reason.message })

const failureOf = ({ isValid, lastTestedAt }: ListedCredential) => (isValid === false ? lastTestedAt : null)
