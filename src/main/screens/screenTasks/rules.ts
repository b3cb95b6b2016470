import type { CuAction, CuConsent, CuEffect, CuTaskProposal } from '../../../contract/index.ts'
import { canonicalCombo } from '../../frame/desktopAccess/index.ts'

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

const MOVING = ['up', 'down', 'left', 'right', 'pageup', 'pagedown', 'home', 'end']

/** On each system, keys that only move the view, and keys that switch, hide or close applications and windows. */
const MAC_KEYS = {
  moving: combos(...MOVING, 'cmd+up', 'cmd+down', 'cmd+left', 'cmd+right'),
  leaving: combos('cmd+tab', 'cmd+`', 'cmd+q', 'cmd+w', 'cmd+shift+q', 'cmd+h', 'cmd+m'),
}
const WINDOWS_KEYS = {
  moving: combos(...MOVING, 'ctrl+home', 'ctrl+end'),
  leaving: combos('alt+tab', 'alt+shift+tab', 'alt+escape', 'alt+f4', 'alt+space', 'ctrl+w', 'ctrl+f4'),
}

const isMac = () => process.platform === 'darwin'
const keysHere = () => (isMac() ? MAC_KEYS : WINDOWS_KEYS)

/** Whether a combination goes beyond the window in front. All with Windows' own key do. */
export function leavesWindow(combo: string): boolean {
  const canonical = canonicalCombo(combo)
  return keysHere().leaving.has(canonical) || (!isMac() && canonical.split('+').includes('cmd'))
}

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
    return keysHere().moving.has(canonicalCombo(key))
      ? null
      : `key '${key}' is not in the read-only allowlist`
  }
  if (effect && RANKS[least] > RANKS[effect]) {
    return `'${type}' is not in the read-only allowlist (screenshot/scroll/wait/navigation keys only)`
  }
  if (effect === 'reversible' && type === 'key' && leavesWindow(key)) {
    return `key '${key}' is app-switching or destructive-class — beyond the declared reversible scope`
  }
  return null
}

/** Why the user is asked about an action even in the mode in which most need no approval. */
export function flaggedClassesFor({ type, key = '' }: Acting, { modalPresent }: { modalPresent: boolean }) {
  const tokens = type === 'key' ? canonicalCombo(key).split('+') : []
  const closes =
    (tokens.some(each => each === 'cmd' || each === 'ctrl') && /^[qw]$/.test(tokens.at(-1) ?? '')) ||
    (!isMac() && tokens.join('+') === 'alt+f4')
  const deletes = tokens.includes('delete') || tokens.includes('backspace')
  return [closes && 'destructive-key', deletes && 'delete-key', modalPresent && 'modal-present'].filter(
    flag => flag !== false,
  )
}

export const isConsentClass = (value: unknown): value is CuConsent =>
  value === 'explicit' || value === 'inferred'
export const isEffectClass = (value: unknown): value is CuEffect =>
  typeof value === 'string' && Object.hasOwn(RANKS, value)

/**
 * Whether a task may start without a question: only if the user has asked for it in so many words, and can undo what it
 * does.
 */
export const computeGateDecision = (
  consent: CuConsent | null,
  effect: CuEffect | null,
): CuTaskProposal['computedGateDecision'] =>
  consent === 'explicit' && (effect === 'read-only' || effect === 'reversible')
    ? 'would-start-ungated'
    : 'would-gate'
