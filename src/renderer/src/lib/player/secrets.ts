import './secrets.css'
import { sleep } from '../sleep.ts'

let runs = 0

/** Pictures of a run are kept, so a secret that the user is looking at is covered for as long as it takes. */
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

/** The second frame begins once the first is drawn. A hidden window draws none. */
const nextPicture = () =>
  Promise.race([new Promise(drawn => requestAnimationFrame(() => requestAnimationFrame(drawn))), sleep(200)])
