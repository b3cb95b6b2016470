/** What the main process has opened this window to show. */
export const shownHere = <Content>(): Content => JSON.parse(decodeURIComponent(location.hash.slice(1)))
