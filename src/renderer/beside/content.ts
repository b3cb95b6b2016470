/** What the main process has opened this window to show. */
export const shownHere = <Content>(): Content => JSON.parse(decodeURIComponent(location.hash.slice(1)))

/**
 * A window that asks closes after this delay. If it were gone at once, the second half of a double click would press what
 * lies below it.
 */
export const CLOSING_MS = 300
