import type { ComputerUsePushes, CuNews } from '../../../contract/index.ts'
import { broadcastToRenderer } from '../../frame/messages/index.ts'

/** How many steps of a task are kept to be shown. */
const STEPS = 40

let news: CuNews[] = []

export const latestNews = (): readonly CuNews[] => news

/** Tells all pages, and keeps it for those that are loaded later: the newest of each kind, and the newest steps. */
export function broadcast<C extends keyof ComputerUsePushes>(
  channel: C,
  payload: Parameters<ComputerUsePushes[C]>[0],
): void {
  if (channel === 'cu:taskStarted') news = []
  const alike = news.filter(each => each.channel === channel)
  const outdated = channel === 'cu:iteration' ? alike.slice(0, 1 - STEPS) : alike
  news = [...news.filter(each => !outdated.includes(each)), { channel, payload } as CuNews]
  broadcastToRenderer(channel, ...([payload] as Parameters<ComputerUsePushes[C]>))
}
