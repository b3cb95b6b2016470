import { readdirSync, readFileSync } from 'node:fs'
import { setTimeout as sleep } from 'node:timers/promises'
import type { App } from '../app.ts'

const SECONDS = 10

/** For how many milliseconds of each second the application's processes are working. */
export async function workIn({ pid }: App): Promise<number> {
  const before = spent(pid)
  await sleep(SECONDS * 1000)
  return (spent(pid) - before) / SECONDS
}

/** How long a process and all its children have worked until now. */
function spent(pid: number): number {
  const threads = readdirSync(`/proc/${pid}/task`).map(id => `/proc/${pid}/task/${id}`)
  const own = threads.map(thread => Number(readFileSync(`${thread}/schedstat`, 'utf8').split(' ')[0]) / 1e6)
  const children = threads.flatMap(thread => readFileSync(`${thread}/children`, 'utf8').trim().split(' '))
  return [...own, ...children.filter(Boolean).map(child => spent(Number(child)))].reduce((a, b) => a + b, 0)
}
