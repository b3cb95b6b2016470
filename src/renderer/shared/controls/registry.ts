export type ControlKind = 'button' | 'field' | 'toggle' | 'select' | 'canvasNode'

/** One mounted control, as the chief and the tests drive it. */
export interface RegisteredControl {
  readonly id: string
  /** The screen or panel that the control belongs to; descriptive only. */
  readonly surface?: string
  readonly kind: ControlKind
  readonly label?: string
  /** Does what a user's click, typing or choice would do. Rejects when the view refuses. */
  invoke(input?: unknown): unknown
  readState(): unknown
  getEl(): Element | null
}

export type ControlSummary = Pick<RegisteredControl, 'id' | 'surface' | 'kind' | 'label'>

const controls = new Map<string, RegisteredControl>()
const duplicates = new Set<string>()

export function registerControl(control: RegisteredControl): void {
  // Rows of a list can share an id on purpose: it is said once, or it would fill the log.
  if (controls.has(control.id) && !duplicates.has(control.id)) {
    duplicates.add(control.id)
    console.warn(
      `[uiControl] duplicate control id '${control.id}' — two mounted controls share it; only the last is drivable`,
    )
  }
  controls.set(control.id, control)
}

/** Withdraws a control, unless another one has taken its id over in the meantime. */
export function unregisterControl(id: string, control: RegisteredControl): void {
  if (controls.get(id) === control) controls.delete(id)
}

export const getControl = (id: string): RegisteredControl | undefined => controls.get(id)

const finders = new Set<(id: string) => void>()

/**
 * Calls back with the id of a control that is wanted and isn't there. A view that draws only a part of its controls
 * then brings it up.
 */
export function onControlWanted(bring: (id: string) => void): () => void {
  finders.add(bring)
  return () => finders.delete(bring)
}

/** Tells the views that a driver waits for a control that isn't there. */
export function wantControl(id: string): void {
  for (const bring of finders) bring(id)
}

export const listControls = (): ControlSummary[] =>
  [...controls.values()].map(({ id, surface, kind, label }) => ({
    id,
    surface,
    kind,
    ...(label !== undefined && { label }),
  }))

export const getDuplicateRegistrations = (): string[] => [...duplicates]

const driverHandle = {
  list: listControls,
  get: getControl,
  readState: (id: string) => getControl(id)?.readState(),
  has: (id: string) => controls.has(id),
  dupes: getDuplicateRegistrations,
}

declare global {
  interface Window {
    /** For drivers outside the page; the page itself uses the functions of this module. */
    __tvkControls?: typeof driverHandle
  }
}

if (typeof window !== 'undefined') window.__tvkControls = driverHandle
