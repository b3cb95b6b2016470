// Runs where requests are sent from. A connection that is reset ends as on macOS once the network has gone: with the code that
// the system also gives where there was no network from the start.
import { subscribe } from 'node:diagnostics_channel'
import type { Socket } from 'node:net'

subscribe('undici:client:connected', told => {
  const { socket } = told as { readonly socket: Socket }
  const emit = socket.emit.bind(socket) as (name: string, ...given: unknown[]) => boolean
  socket.emit = (name: string, ...given: unknown[]) => {
    const [error] = given as NodeJS.ErrnoException[]
    if (name !== 'error' || error?.code !== 'ECONNRESET') return emit(name, ...given)
    return emit(
      name,
      Object.assign(new Error('read ENETDOWN'), { code: 'ENETDOWN', errno: -50, syscall: 'read' }),
    )
  }
})
