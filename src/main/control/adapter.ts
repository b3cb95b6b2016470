import type {
  ControlPermissions,
  ControlTarget,
  DisplayInfo,
  FocusedElement,
  FrontmostApp,
  KeyWindowInfo,
  ModalState,
  ScreenPoint,
  ScreenRect,
} from '../../contract/index.ts'
import type { PointerButton } from './desk/index.ts'

export interface ActivationResult {
  readonly ok: boolean
  /** The application that was measured in front afterwards. */
  readonly measuredFrontmost: string | null
  readonly reason?: string
}

/** A control of another application, by the number under which it was listed. */
export interface AddressableElement {
  readonly ref: number
  readonly role: string
  readonly name: string
  readonly enabled: boolean
}

export type ElementSnapshot =
  | { readonly ok: true; readonly elements: readonly AddressableElement[] }
  | { readonly ok: false; readonly error: string }

export type ElementAction = 'press' | 'setValue' | 'focus'

export interface ElementActionOptions {
  readonly text?: string
  /** The control's name as it was listed, which may be empty. Nothing is done to another one. */
  readonly expect?: string
}

export type ElementActionResult =
  | { readonly ok: true; readonly performed: string }
  | { readonly ok: false; readonly error: string; readonly mayBeDone?: boolean }

/** How far from the wanted point a pointer action ended; both coordinates NaN where that can't be read. */
export interface DispatchReadback {
  readonly requested: ScreenPoint
  readonly observed: ScreenPoint
  readonly delta: number
}

export type KeyDispatchResult = { readonly ok: true } | { readonly ok: false; readonly reason: string }

export interface TypingOptions {
  /** Ends it between two letters. */
  readonly signal?: AbortSignal
  /** Between two letters. */
  readonly pauseMs?: number
}

/**
 * The reach into other applications, the same on every system. An application goes by its target id: a bundle id on
 * macOS, elsewhere its process's name, a colon and its number. Points are those of the displays. What doesn't reach the
 * desktop throws a sentence.
 */
export interface PlatformAdapter {
  checkPermissions(): ControlPermissions
  getDisplays(): DisplayInfo[]
  listTargets(): Promise<ControlTarget[]>
  activateTarget(appId: string): Promise<ActivationResult>
  snapshotElements(appId: string): Promise<ElementSnapshot>
  performOnElement(
    appId: string,
    ref: number,
    action: ElementAction,
    options: ElementActionOptions,
  ): Promise<ElementActionResult>
  /** What a click there would press in that application; undefined where the system doesn't tell within a moment. */
  nameAt(appId: string, point: ScreenPoint): Promise<string | undefined>
  getFrontmost(): Promise<FrontmostApp | null>
  getKeyWindow(): Promise<KeyWindowInfo | null>
  getFocusedElement(): Promise<FocusedElement>
  getModalState(appId: string): Promise<ModalState>
  /** Also by the application's name. */
  windowBounds(appId: string, windowIndex?: number): Promise<ScreenRect | null>
  /** Before pointer and keys are used, and after. */
  startDispatcher(): Promise<void>
  stopDispatcher(): Promise<void>
  dispatchClick(x: number, y: number, button: PointerButton, count: 1 | 2 | 3): Promise<DispatchReadback>
  dispatchMove(x: number, y: number): Promise<DispatchReadback>
  dispatchDrag(x1: number, y1: number, x2: number, y2: number): Promise<DispatchReadback>
  /** In notches: plus is right and up. */
  dispatchScroll(x: number, y: number, dx: number, dy: number): Promise<void>
  dispatchType(text: string, options?: TypingOptions): Promise<void>
  /** Such as "cmd+left". */
  dispatchKey(combo: string): Promise<KeyDispatchResult>
  cursorLocation(): Promise<ScreenPoint | null>
}
