import { useState } from 'react'
import { createPortal } from 'react-dom'
import { RegButton, useRequest } from '../../../shared/index.ts'
import { HrOnboarding } from '../onboardingDialogs/HrOnboarding.tsx'
import { Introduction } from '../onboardingDialogs/Introduction.tsx'
import { useRecords } from '../records/useRecords.ts'
import styles from './ChiefOffer.module.css'

/** Stands in an empty conversation as long as the HR agent, which reports through the chief, isn't set up. */
export function HrOffer() {
  const { agents } = useRecords()
  const config = useRequest(() => window.tavik.hr.getConfig())
  const [isOpen, setOpen] = useState(false)
  const complete = () => {
    setOpen(false)
    void config.again()
    void agents.again()
  }
  const isMissing = config.value && !config.value.agentId && !config.value.onboardingComplete
  return (
    <>
      {isMissing && (
        <div className={styles.hr}>
          <p className="second">
            There is no HR agent yet. It looks after the others and reports through Kaelo.
          </p>
          <RegButton
            regId="chief.set-up-hr"
            surface="chief"
            className="button small"
            onClick={() => setOpen(true)}
          >
            Set up HR
          </RegButton>
        </div>
      )}
      {/* Inside the conversation it could not lie over the whole page. */}
      {createPortal(
        <Introduction open={isOpen} label="Meet your HR Agent" onClose={() => setOpen(false)}>
          <HrOnboarding onComplete={complete} />
        </Introduction>,
        document.body,
      )}
    </>
  )
}
