/*
 * Binds the window's controls to requests and its maximized state to a subscription.
 */
import { request, subscription } from './members.ts'

/**
 * A module that imports this under its own name hides the global `window`.
 */
export const window = {
  minimize: request('window:minimize'),
  maximizeToggle: request('window:maximizeToggle'),
  close: request('window:close'),
  isMaximized: request('window:isMaximized'),
  onMaximizedChanged: subscription('window:maximizedChanged'),
}
