import { BrowserWindow } from 'electron'
import { vi } from 'vitest'
import type { Pushes } from '../../../contract/index.ts'
import { admitPage } from '../../frame/messages/index.ts'

type Push = {
  readonly [C in keyof Pushes]: readonly [channel: C, ...payload: Parameters<Pushes[C]>]
}[keyof Pushes]

/** For unit tests: an open window that records everything it is told. */
export function openWindow() {
  const heard: Push[] = []
  const isDestroyed = () => false
  const send = (...push: Push) => heard.push(push)
  const window = { isDestroyed, webContents: { isDestroyed, send } } as unknown as BrowserWindow
  admitPage(window.webContents)
  vi.spyOn(BrowserWindow, 'getAllWindows').mockReturnValue([window])
  return {
    clear: () => void heard.splice(0),
    /** Everything that the chief has told the window, except for the pieces of its replies. */
    told: () =>
      heard.flatMap(([channel, payload]) => {
        if (channel === 'chief:activity') return `${channel} ${payload.state}`
        return channel === 'chief:userTurn' || channel === 'chief:prose' ? `${channel} ${payload.text}` : []
      }),
    /** What is read aloud, with the agents whose work it quotes. */
    aloud: () => heard.flatMap(([channel, payload]) => (channel === 'chief:prose' ? payload : [])),
    /** The messages that belong to no turn. */
    news: () =>
      heard.flatMap(([channel, change]) => (channel === 'chief:stored' && change.told ? change : [])),
    /** Whether text of this turn was removed again that the user may have read. */
    hasWithdrawn: (turnId: string) =>
      heard.some(([channel, piece]) => channel === 'chief:delta' && piece.turnId === turnId && piece.reset),
    /** The text of a turn's reply as pages show it. */
    shown: (turnId: string) =>
      heard.reduce((text, [channel, piece]) => {
        if (channel !== 'chief:delta' || piece.turnId !== turnId) return text
        return piece.reset ? piece.text : text + piece.text
      }, ''),
  }
}
