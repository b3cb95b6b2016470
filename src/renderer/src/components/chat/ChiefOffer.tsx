/*
 * Offers to set up the chief and opens the introduction with the onboarding in it. Whether that is
 * open is kept here alone. Closing it leads back to the offer; only completing it calls onSetUp,
 * with which Chat asks for the chief again.
 */
import { useState } from 'react'
import { RegButton } from '../../../shared/index.ts'
import { ChiefOnboarding } from '../onboardingDialogs/ChiefOnboarding.tsx'
import { Introduction } from '../onboardingDialogs/Introduction.tsx'
import styles from './ChiefOffer.module.css'

/** Stands where the conversation would be as long as there is no chief. */
export function ChiefOffer({ onSetUp }: { onSetUp(): unknown }) {
  const [isOpen, setOpen] = useState(false)
  // Closes the introduction before the parent is told, since the parent may then take this
  // component away. The result of onSetUp is not waited for.
  const complete = () => {
    setOpen(false)
    void onSetUp()
  }
  return (
    <div className={styles.offer}>
      <h3 className={styles.title}>Kaelo isn’t set up yet</h3>
      <p className={styles.text}>
        Kaelo is your chief. It knows your workspace, answers you and acts for you. Setting up takes under a
        minute.
      </p>
      <RegButton
        regId="chief.set-up"
        surface="chief"
        className="button primary"
        onClick={() => setOpen(true)}
      >
        Set up Kaelo
      </RegButton>
      <Introduction open={isOpen} label="Meet Kaelo" onClose={() => setOpen(false)}>
        <ChiefOnboarding onComplete={complete} />
      </Introduction>
    </div>
  )
}
