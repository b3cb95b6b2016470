/*
 * Gives a status its label and colour; an unknown one is shown in capitals and in the quiet
 * colour.
 */
import type { Palette } from '../../../palette.ts'

const QUIET = '#455A64'

const LABELS: ReadonlyMap<string, string> = new Map([
  ['running', 'LIVE'],
  ['done', 'DONE'],
  ['error', 'ERROR'],
  ['cancelled', 'VOID'],
  ['pending', 'QUEUED'],
  ['draft', 'DRAFT'],
  ['paused_approval', 'WAITING'],
  ['paused_decision', 'WAITING'],
  ['waiting_join', 'QUEUED'],
])

export const statusLabel = (status: string): string => LABELS.get(status) ?? status.toUpperCase()

export function statusColor(
  status: string,
  { blue, green, amber }: Pick<Palette, 'blue' | 'green' | 'amber'>,
): string {
  // `cancelled`, `pending` and `waiting_join` have a label but no entry here, so they get `QUIET`.
  const colours = new Map([
    ['running', blue],
    ['done', green],
    ['error', '#FF3D00'],
    ['draft', '#a855f7'],
    ['paused_approval', amber],
    ['paused_decision', amber],
  ])
  return colours.get(status) ?? QUIET
}
