const DOUBLE_CLICK_MS = 350

/** Tells a click from a double click: the first counts only once no second has come. */
export function countClicks(once: () => void, twice: () => void): () => void {
  let click: ReturnType<typeof setTimeout> | undefined
  return () => {
    const isSecond = click !== undefined
    clearTimeout(click)
    click = undefined
    if (isSecond) {
      twice()
      return
    }
    click = setTimeout(() => {
      click = undefined
      once()
    }, DOUBLE_CLICK_MS)
  }
}
