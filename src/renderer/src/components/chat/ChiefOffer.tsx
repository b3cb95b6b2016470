import { useState } from 'react'
import { RegButton } from '../../../shared/index.ts'
import { Modal } from '../layers/Modal.tsx'
import { ChiefOnboarding } from '../onboardingDialogs/index.ts'
import styles from './ChiefOffer.module.css'

/** Stands where the conversation would be as long as there is no chief. */
export function ChiefOffer({ onSetUp }: { onSetUp(): void }) {
  const [isOpen, setOpen] = useState(false)
  const complete = () => {
    setOpen(false)
    onSetUp()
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
      {/* It is completed, never dismissed. */}
      <Modal open={isOpen} label="Meet Kaelo" layer="dialog" width={520} onClose={() => {}}>
        <ChiefOnboarding onComplete={complete} />
      </Modal>
    </div>
  )
}
