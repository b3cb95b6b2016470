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
} from '../../../contract/index.ts'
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
  /** The listing that its number belongs to. */
  readonly listing: number
}

export type ElementSnapshot =
  | { readonly ok: true; readonly elements: readonly AddressableElement[] }
  | { readonly ok: false; readonly error: string }

export type ElementAction = 'press' | 'setValue' | 'focus'

export type ElementActionResult =
  | { readonly ok: true; readonly performed: string }
  | { readonly ok: false; readonly error: string; readonly mayBeDone?: boolean }

/**
 * Where a pointer action was to end and where it did, with the distance. Both coordinates are NaN if the pointer can't
 * be read.
 */
export interface DispatchReadback {
  readonly requested: ScreenPoint
  readonly observed: ScreenPoint
  readonly delta: number
}

export type KeyDispatchResult = { readonly ok: true } | { readonly ok: false; readonly reason: string }

export interface TypingOptions {
  /** Ends the typing between two letters. */
  readonly signal?: AbortSignal
  /** How long to wait between two letters. */
  readonly pauseMs?: number
}

/**
 * The reach into other applications, the same on every system. An application is named by its target id: a bundle id on
 * macOS, elsewhere the name of its process, a colon and its number. Points are those of the displays. What can't be
 * done throws an error with a sentence for the user.
 */
export interface PlatformAdapter {
  checkPermissions(): ControlPermissions
  getDisplays(): DisplayInfo[]
  listTargets(): Promise<ControlTarget[]>
  activateTarget(appId: string): Promise<ActivationResult>
  snapshotElements(appId: string): Promise<ElementSnapshot>
  /** Uses a control as it was listed. If another one has taken its place, nothing is done. */
  performOnElement(
    appId: string,
    control: AddressableElement,
    action: ElementAction,
    text?: string,
  ): Promise<ElementActionResult>
  /**
   * The control that a click at this point would press in that application; undefined if the system doesn't tell within
   * a moment.
   */
  nameAt(appId: string, point: ScreenPoint): Promise<string | undefined>
  getFrontmost(): Promise<FrontmostApp | null>
  getKeyWindow(): Promise<KeyWindowInfo | null>
  getFocusedElement(): Promise<FocusedElement>
  getModalState(appId: string): Promise<ModalState>
  /** Where a window is. The application can also be given by its name. */
  windowBounds(appId: string, windowIndex?: number): Promise<ScreenRect | null>
  /** Has to be called before pointer and keys are used, and its counterpart afterwards. */
  startDispatcher(): Promise<void>
  stopDispatcher(): Promise<void>
  /** Presses nothing once the signal is aborted. Some systems take a second to tell whose window lies there. */
  dispatchClick(
    x: number,
    y: number,
    button: PointerButton,
    count: 1 | 2 | 3,
    signal?: AbortSignal,
  ): Promise<DispatchReadback>
  dispatchMove(x: number, y: number): Promise<DispatchReadback>
  dispatchDrag(
    x1: number,
    y1: number,
    x2: number,
    y2: number,
    signal?: AbortSignal,
  ): Promise<DispatchReadback>
  /** Scrolls by notches of the wheel. Positive numbers mean right and up. */
  dispatchScroll(x: number, y: number, dx: number, dy: number): Promise<void>
  dispatchType(text: string, options?: TypingOptions): Promise<void>
  /** Presses a combination such as "cmd+left". */
  dispatchKey(combo: string): Promise<KeyDispatchResult>
  cursorLocation(): Promise<ScreenPoint | null>
}
