import { BROWSER_ROWS } from './mainRows/browser.ts'
import { DESKTOP_ROWS } from './mainRows/desktop.ts'
import { KNOWLEDGE_ROWS } from './mainRows/knowledge.ts'
import { MEETING_ROWS } from './mainRows/meetings.ts'
import { WEB_ROWS } from './mainRows/web.ts'
import type { CapabilityDescriptor } from './types.ts'

/** Whatever needs no control of the window: run by the main process, not played on it. */
export const MAIN_ROWS: readonly CapabilityDescriptor[] = [
  ...KNOWLEDGE_ROWS,
  ...WEB_ROWS,
  ...BROWSER_ROWS,
  ...DESKTOP_ROWS,
  ...MEETING_ROWS,
]
