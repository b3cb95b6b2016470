/**
 * Types the calls that minimize, maximize or close a window and report its state.
 */
export interface WindowRequests {
  'window:minimize': () => void
  'window:maximizeToggle': () => void
  'window:close': () => void
  'window:isMaximized': () => boolean
}

export interface WindowPushes {
  'window:maximizedChanged': (maximized: boolean) => void
}
