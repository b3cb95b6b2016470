import styles from './Announcements.module.css'

/** So many announcements stay on the page, for those who look back. */
const MOST = 20

let log: HTMLElement | null = null
let last: Promise<void> = Promise.resolve()

/**
 * Has a screen reader say something as soon as it is silent, wherever the user is. What changes on the page isn't
 * live itself: it would be read in fragments, and again with each of its words.
 */
export function announce(words: string | (() => Promise<string>)): void {
  const heardIn = log
  if (!heardIn) return
  // Announcements keep their order, even if one has to be put into words first.
  last = last.then(async () => {
    const text =
      typeof words === 'string'
        ? words
        : await words().catch(error => console.warn('[Announcements] not said:', error))
    if (!text) return
    const line = document.createElement('p')
    line.textContent = text
    heardIn.append(line)
    while (heardIn.childElementCount > MOST) heardIn.firstElementChild?.remove()
  })
}

/** Where announcements are heard: once on each page. What was said goes with it. */
export const Announcements = () => (
  <div
    ref={element => {
      log = element
    }}
    role="log"
    aria-label="Announcements"
    className={styles.log}
  />
)
