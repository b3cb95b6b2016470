import type { RunPhase } from '../../../contract/index.ts'

/**
 * How a run stands. The table keeps it as a sentence, which graduations quote; only this file knows what the sentences
 * begin with.
 */
export function phaseOf(status: string): RunPhase {
  const [word] = /^[a-z-]+/.exec(status) ?? []
  switch (word) {
    case 'running':
    case 'quiz-passed':
    case 'quiz-failed':
    case 'not-run':
      return { kind: word }
    case 'scenarios-passed':
    case 'remediated-passed':
      return { kind: 'passed' }
    case 'graduated-narrowed':
      return { kind: 'narrowed' }
    case 'superseded':
      return { kind: 'superseded', by: successorIn(status) }
    default:
      return failureIn(status) ?? { kind: 'inconclusive' }
  }
}

function successorIn(status: string): Extract<RunPhase, { kind: 'superseded' }>['by'] {
  if (status.startsWith('superseded (retrain-all')) return 'retrain-all'
  return status.startsWith('superseded (module retrain') ? 'retrain-module' : 'later-run'
}

/** The criterion may hold brackets and commas itself, and in earlier runs line breaks. */
function failureIn(status: string): RunPhase | null {
  const [, failed] = /^scenarios-failed \(criterion: (.+)\)$/s.exec(status) ?? []
  if (failed) return { kind: 'failed', criterion: failed }
  const [, criterion, attempts] =
    /^failed \(criterion: (.+), attempts exhausted: (\d+)\)$/s.exec(status) ?? []
  return criterion ? { kind: 'exhausted', criterion, attempts: Number(attempts) } : null
}

/** The same for queries, as conditions on the column of a run's status. */
export const phaseInSql = {
  isPassed: (status: string) => `(${status} GLOB 'scenarios-passed*' OR ${status} GLOB 'remediated-passed*')`,
  isNarrowed: (status: string) => `${status} GLOB 'graduated-narrowed*'`,
  isExhausted: (status: string) => `${status} GLOB 'failed (criterion*'`,
  /** Whether the run says how its module stands. */
  counts: (status: string) => `(${status} NOT GLOB 'superseded*' AND ${status} NOT GLOB 'engine-failed*')`,
}
