import { useEffect, useState } from 'react'
import type { ChiefTurnText } from '../../../contract/index.ts'
import { type Entry, entryOf } from '../../shared/conversation/entry.ts'
import { announceEntry } from '../../shared/spoken/words.ts'
import { withLatest } from './transcript.ts'

/**
 * A reply that is being written is drawn this often. Nobody reads faster, and the orb beside it keeps moving evenly.
 */
const DRAWN_EVERY_MS = 100

interface Live {
  readonly turnId: string
  readonly text: string
}

export type Transcript = ReturnType<typeof useTranscript>

/** The messages of a conversation: those that are stored, and the reply that is being written. */
export function useTranscript(sessionId: string | null) {
  const [entries, setEntries] = useState<readonly Entry[]>([])
  const [live, setLive] = useState<Live | null>(null)
  /** The last reply that the user has seen being written. */
  const [fresh, setFresh] = useState<string>()

  useEffect(() => {
    if (!sessionId) return
    const { chief } = window.tavik
    let newest = 0
    let written: Live | null = null
    // Earlier messages aren't announced.
    const since = new Date().toISOString()
    const announced = new Set<string>()
    let drawing: ReturnType<typeof setTimeout> | undefined

    async function read(id: string): Promise<void> {
      const mine = ++newest
      const messages = await chief.getHistory(id)
      const turn = await chief.getTurn(id)
      if (mine !== newest) return
      const latest = messages.map(entryOf)
      setEntries(shown => withLatest(shown, latest))
      for (const entry of latest) {
        if (entry.at < since || announced.has(entry.id)) continue
        announced.add(entry.id)
        announceEntry(entry)
      }
      if (written && !turn) setFresh(messages.at(-1)?.id)
      written = turn
      setLive(turn)
    }
    const readAgain = () => read(sessionId).catch(error => console.error('[Cockpit] Not read:', error))

    function write({ turnId, text, reset }: ChiefTurnText & { reset?: true }): void {
      const before = written?.turnId === turnId && !reset ? written.text : ''
      written = { turnId, text: before + text }
      drawing ??= setTimeout(() => {
        drawing = undefined
        setLive(written)
      }, DRAWN_EVERY_MS)
    }

    const leave = [
      chief.onStored(change => change.sessionId === sessionId && void readAgain()),
      chief.onDelta(piece => piece.sessionId === sessionId && write(piece)),
    ]
    void readAgain()
    return () => {
      newest++
      clearTimeout(drawing)
      for (const unsubscribe of leave) unsubscribe()
    }
  }, [sessionId])

  return { entries, live, fresh }
}
