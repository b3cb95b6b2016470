import '../shared/tokens.css'
import '../shared/recipes.css'
import { useLayoutEffect, useRef, useState } from 'react'
import { createRoot } from 'react-dom/client'
import type { BoxQuestion } from '../../contract/index.ts'
import { ActionDetails } from '../shared/details/ActionDetails.tsx'
import { RegButton, RegToggle, StateGlyph, useUnread } from '../shared/index.ts'
import { CLOSING_MS } from './content.ts'
import styles from './question.module.css'

const surface = 'question'

function Box({ title, tick, ...details }: BoxQuestion) {
  const [isTicked, setTicked] = useState(false)
  const [isAnswered, setAnswered] = useState(false)
  const text = useRef<HTMLDivElement>(null)
  const isUnread = useUnread(true, text)

  useLayoutEffect(() => {
    // It opens by itself, so the focus is where no key answers it: the usual keys scroll the text.
    text.current?.focus({ focusVisible: false })
    void document.fonts.ready.then(() => {
      const { scrollHeight = 0, clientHeight = 0 } = text.current ?? {}
      window.tavikQuestion.drawn(scrollHeight - clientHeight)
    })
  }, [])

  const answer = (isAgreed: boolean) => {
    setAnswered(true)
    setTimeout(window.tavikQuestion.answer, CLOSING_MS, { isAgreed, isTicked })
  }

  return (
    <main
      role="alertdialog"
      aria-labelledby="title"
      aria-describedby="text"
      className={styles.box}
      onKeyDown={({ key }) => key === 'Escape' && answer(false)}
    >
      <h1 id="title" className={styles.title} dir="auto">
        <StateGlyph state="waiting" />
        <span>{title}</span>
      </h1>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: the usual keys scroll it */}
      <div id="text" ref={text} className={styles.text} tabIndex={0}>
        <ActionDetails regId="question" surface={surface} {...details} />
      </div>
      <footer className={styles.foot}>
        {tick && (
          <label className={styles.tick} htmlFor="tick">
            <RegToggle
              id="tick"
              regId="question.tick"
              surface={surface}
              className="toggle"
              checked={isTicked}
              onChange={event => setTicked(event.target.checked)}
            />
            {tick}
          </label>
        )}
        <RegButton
          regId="question.proceed"
          surface={surface}
          className="button"
          disabled={isAnswered || isUnread}
          onClick={() => answer(true)}
        >
          Proceed
        </RegButton>
        <RegButton
          regId="question.cancel"
          surface={surface}
          className="button"
          disabled={isAnswered || isUnread}
          onClick={() => answer(false)}
        >
          Cancel
        </RegButton>
      </footer>
    </main>
  )
}

const question = await window.tavikQuestion.get()
if (question) createRoot(document.getElementById('root') as HTMLElement).render(<Box {...question} />)
