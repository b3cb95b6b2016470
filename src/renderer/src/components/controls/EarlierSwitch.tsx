import type { ReactNode } from 'react'
import { ErrorLine } from '../../../shared/ErrorLine.tsx'
import { type Reading, RegButton, useAction } from '../../../shared/index.ts'
import styles from './EarlierSwitch.module.css'

interface EarlierSwitchProps {
  name: string
  /** What the ids of both answers begin with. */
  regId: string
  /** Reads as true until the user has answered. */
  wasOn: Reading<unknown>
  set(isOn: boolean): Promise<unknown>
  /** What an earlier version didn't say about it. */
  children: ReactNode
}

/** Asks whether something that an earlier version had on may be on again. */
export function EarlierSwitch({ name, regId, wasOn, set, children }: EarlierSwitchProps) {
  const answer = useAction(async (isOn: boolean) => {
    await set(isOn)
    await wasOn.again()
  })
  if (!wasOn.value) return null
  return (
    <section className={styles.question} aria-label={name}>
      <p className="second">
        {name} was on in an earlier version. {children}
      </p>
      <div className={styles.answers}>
        <RegButton
          regId={`${regId}-on`}
          surface="chief"
          className="button small"
          disabled={answer.underWay}
          onClick={() => answer.run(true)}
        >
          Switch {name.toLowerCase()} on
        </RegButton>
        <RegButton
          regId={`${regId}-off`}
          surface="chief"
          className="button small"
          disabled={answer.underWay}
          onClick={() => answer.run(false)}
        >
          Leave it off
        </RegButton>
      </div>
      <ErrorLine>{answer.error}</ErrorLine>
    </section>
  )
}
