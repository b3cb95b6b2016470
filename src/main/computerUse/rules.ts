import type { CuAction, CuConsent, CuEffect, CuTaskProposal } from '../../contract/index.ts'
import { canonicalCombo } from '../control/index.ts'

// What a task may do to its target, by what it has declared.

const RANKS: Readonly<Record<CuEffect, number>> = { 'read-only': 0, reversible: 1, destructive: 2 }

/** The least that a task has to declare for an action. */
const ACTION_MIN_EFFECT: ReadonlyMap<string, CuEffect> = new Map([
  ...['screenshot', 'scroll', 'wait', 'key'].map(type => [type, 'read-only'] as const),
  ...[
    ...['left_click', 'right_click', 'middle_click', 'double_click', 'triple_click'],
    ...['mouse_move', 'left_click_drag', 'type', 'click_ref', 'type_ref'],
  ].map(type => [type, 'reversible'] as const),
])

const combos = (...keys: readonly string[]) => new Set(keys.map(canonicalCombo))

/** They only move the view. */
const READ_ONLY_ALLOWED_KEYS = combos(
  ...['up', 'down', 'left', 'right', 'pageup', 'pagedown', 'home', 'end'],
  ...['cmd+up', 'cmd+down', 'cmd+left', 'cmd+right'],
)

/** They switch, hide or close applications and windows. */
export const REVERSIBLE_FORBIDDEN_KEYS = combos(
  ...['cmd+tab', 'cmd+`', 'cmd+q', 'cmd+w', 'cmd+shift+q', 'cmd+h', 'cmd+m'],
)

type Acting = Pick<CuAction, 'type' | 'key'>

export const isClassifiedAction = (type: string): boolean => ACTION_MIN_EFFECT.has(type)

/** What a standing permission is given for. */
export const actionClassOf = ({ type, key = '' }: Acting): string =>
  type === 'key' ? `key:${canonicalCombo(key)}` : type

/** Why an action goes beyond what the task has declared, or null. */
export function effectViolation(effect: CuEffect | null, { type, key = '' }: Acting): string | null {
  const least = ACTION_MIN_EFFECT.get(type)
  if (!least) return `'${type}' is not an action that can be classified`
  if (effect === 'read-only' && type === 'key') {
    return READ_ONLY_ALLOWED_KEYS.has(canonicalCombo(key))
      ? null
      : `key '${key}' is not in the read-only allowlist`
  }
  if (effect && RANKS[least] > RANKS[effect]) {
    return `'${type}' is not in the read-only allowlist (screenshot/scroll/wait/navigation keys only)`
  }
  if (effect === 'reversible' && type === 'key' && REVERSIBLE_FORBIDDEN_KEYS.has(canonicalCombo(key))) {
    return `key '${key}' is app-switching or destructive-class — beyond the declared reversible scope`
  }
  return null
}

/** Why an action asks even where most don't. */
export function flaggedClassesFor({ type, key = '' }: Acting, { modalPresent }: { modalPresent: boolean }) {
  const tokens = type === 'key' ? canonicalCombo(key).split('+') : []
  const closes = tokens.some(each => each === 'cmd' || each === 'ctrl') && /^[qw]$/.test(tokens.at(-1) ?? '')
  const deletes = tokens.includes('delete') || tokens.includes('backspace')
  return [closes && 'destructive-key', deletes && 'delete-key', modalPresent && 'modal-present'].filter(
    flag => flag !== false,
  )
}

export const isConsentClass = (value: unknown): value is CuConsent =>
  value === 'explicit' || value === 'inferred'
export const isEffectClass = (value: unknown): value is CuEffect =>
  typeof value === 'string' && Object.hasOwn(RANKS, value)

/** Only what the user asked for in so many words, and can undo, may start without another question. */
export const computeGateDecision = (
  consent: CuConsent | null,
  effect: CuEffect | null,
): CuTaskProposal['computedGateDecision'] =>
  consent === 'explicit' && (effect === 'read-only' || effect === 'reversible')
    ? 'would-start-ungated'
    : 'would-gate'
