import type { WorkspaceProgress } from '../../../contract/index.ts'

export type Report = (progress: WorkspaceProgress) => void

const PAUSE_MS = 100

/** Counts up to `total` and tells it a few times a second, as often as anyone can read it. */
export function counter(
  report: Report,
  phase: WorkspaceProgress['phase'],
  total: number,
  message: (current: number) => string,
): (more?: number) => void {
  let current = 0
  let told = 0
  return (more = 1) => {
    current += more
    if (current < total && Date.now() - told < PAUSE_MS) return
    told = Date.now()
    report({ phase, current, total, message: message(current) })
  }
}
