import { beganOnControl } from '../controls/strayPress.ts'

/** Size of each window button in pixels. */
export const BTN_SIZE = { width: 32, height: 28 } as const

/** macOS keeps its own window buttons and its own double click on the title bar. */
export const shouldShowWindowControls = (platform: string) => platform !== 'darwin'
export const shouldHandleDoubleClickToMaximize = (platform: string) => platform !== 'darwin'

/** True for the bar itself, false for anything that stands in it. */
export const isDirectBarDoubleClick = (target: EventTarget | null, currentTarget: EventTarget | null) =>
  target === currentTarget

/** A double click on the bar does what one does on the system's own. */
export function toggleMaximized(event: Pick<Event, 'target' | 'currentTarget' | 'timeStamp'>): void {
  if (!shouldHandleDoubleClickToMaximize(window.tavik.platform)) return
  if (isDirectBarDoubleClick(event.target, event.currentTarget) && !beganOnControl(event))
    window.tavik.window.maximizeToggle().catch(() => {})
}

export const formatVersionLabel = (version: string) => `v${version}`
