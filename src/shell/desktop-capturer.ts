import type { DesktopCapturer } from 'electron'

/** A browser shares no screen without a question, so there is nothing to choose from. */
export const desktopCapturer: Pick<DesktopCapturer, 'getSources'> = { getSources: async () => [] }
