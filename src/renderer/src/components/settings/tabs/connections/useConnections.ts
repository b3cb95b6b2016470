import { useEffect } from 'react'
import type { ListedCredential } from '../../../../../../contract/index.ts'
import { useLatest } from '../../../../../shared/index.ts'
import { notifyConnectionsChanged, useAccounts } from '../../../records/useAccounts.ts'
import { useKept } from '../../kept.tsx'

/** What else is known about a connection. It is kept for as long as the drawer is open. */
export interface Noted {
  readonly testing?: boolean
  readonly underWay?: 'verifying' | 'signing in'
  /** The last request to its own MCP server. An earlier one may have gone to another address, and its answer says nothing. */
  readonly asked?: symbol
  /** The result of its last test or sign-in, or of the check in the background. */
  readonly answer?: { readonly works: boolean; readonly text: string }
  /** The time of the last failure, and whether the user has closed its message. */
  readonly failedAt?: string
  readonly dismissed?: boolean
  /** The answer of its own MCP server. */
  readonly toolCount?: number
  readonly mcpError?: string | null
  readonly needsOAuth?: boolean
  /** The page on which the user has to register a client, and what they have entered of it. */
  readonly needsClientAt?: string | null
  readonly clientId?: string
  readonly clientSecret?: string
}

export type Connections = ReturnType<typeof useConnections>

/** The connections with their state, and functions to test and renew them. */
export function useConnections() {
  const { value, error, again: read } = useAccounts()
  const [notes, setNotes] = useKept<Readonly<Record<string, Noted>>>('connections.notes', {})
  const note = (id: string, noted: Noted) => setNotes(last => ({ ...last, [id]: { ...last[id], ...noted } }))
  /** As `note`, unless the connection's server was asked anew since. */
  const noteAnswer = (id: string, asked: symbol | undefined, noted: Noted) =>
    setNotes(last => (last[id]?.asked === asked ? { ...last, [id]: { ...last[id], ...noted } } : last))
  const latest = useLatest({ note })

  useEffect(
    () =>
      window.tavik.platforms.onValidityChanged(change => {
        const answer = change.isValid ? undefined : { works: false, text: change.error }
        latest.current.note(change.credId, { answer })
        notifyConnectionsChanged()
      }),
    [latest],
  )

  /** Also tells whatever stands behind the settings. */
  const again = () => {
    notifyConnectionsChanged()
    return read()
  }

  useEffect(() => {
    for (const connection of value ?? []) {
      const failedAt = failureOf(connection)
      if (failedAt && failedAt !== notes[connection.id]?.failedAt) {
        latest.current.note(connection.id, { failedAt, dismissed: false })
      }
    }
  }, [value, notes, latest])

  async function test(id: string) {
    const asked = notes[id]?.asked
    note(id, { testing: true, answer: undefined, mcpError: null })
    const answer = await window.tavik.platforms.test(id).catch(failed)
    const text = answer.success ? answer.message : answer.error
    note(id, { testing: false })
    noteAnswer(id, asked, { answer: { works: answer.success, text } })
    notifyConnectionsChanged()
    return answer
  }

  /**
   * Signs in with the client that is stored. The user may not have it any more, since some vendors show its secret only
   * once.
   */
  async function signInAgain(id: string) {
    note(id, { underWay: 'signing in', answer: undefined })
    const answer = await window.tavik.platforms.reauthorizeOAuth(id).catch(failed)
    const text = answer.success ? `Signed in as ${answer.userEmail}` : answer.error
    // The old list still has the failure, which would be noted again.
    await again()
    note(id, {
      underWay: undefined,
      answer: { works: answer.success, text },
      // The earlier failure was that of the old credentials.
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
    noteAnswer,
    noteOf: (id: string): Noted => notes[id] ?? {},
    /** Forgets what is known about a connection, since it has new credentials. */
    forget: (id: string) => setNotes(last => ({ ...last, [id]: { asked: Symbol() } })),
  }
}

const failed = (reason: Error) => ({ success: false as const, error: reason.message })

const failureOf = ({ isValid, lastTestedAt }: ListedCredential) => (isValid === false ? lastTestedAt : null)
