import './secrets.css'
import { sleep } from '../sleep.ts'

let runs = 0

/**
 * Covers secrets on the page while something runs, since the pictures taken of it are kept. The user may just be
 * looking at one.
 */
export async function withSecretsCovered<T>(run: () => Promise<T>): Promise<T> {
  const page = document.documentElement
  runs++
  page.toggleAttribute('data-tvk-pictured', true)
  try {
    if (document.querySelector('[data-tvk-secret]:not([type="password"])')) await nextPicture()
    return await run()
  } finally {
    runs--
    page.toggleAttribute('data-tvk-pictured', runs > 0)
  }
}

/**
 * Waits until the page has been drawn, which is certain when the second frame begins. A hidden window draws none, so
 * there is a time limit.
 */
const nextPicture = () =>
  Promise.race([new Promise(drawn => requestAnimationFrame(() => requestAnimationFrame(drawn))), sleep(200)])
