import type { AppWindow } from '../window.ts'

/** Opens a view while another is shown. Answers how long it takes until the selected element is on the screen. */
export async function openView({ show, page }: AppWindow, view: string, selector: string): Promise<number> {
  await show('telemetry')
  return page.evaluate(whenOpen, [view, selector] as const)
}

/** Runs in the page. A change is on the screen when the frame after it begins. */
async function whenOpen([view, selector]: readonly [string, string]): Promise<number> {
  const begin = performance.now()
  window.__tvkControls.get(`app.play-click-3.${view}`)?.invoke()
  await new Promise<void>(resolve => {
    new MutationObserver((_, observer) => {
      if (!document.querySelector(selector)) return
      observer.disconnect()
      resolve()
    }).observe(document.body, { childList: true, subtree: true })
  })
  return (await new Promise<number>(requestAnimationFrame)) - begin
}
