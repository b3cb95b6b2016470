import { useState } from 'react'
import { createPortal } from 'react-dom'
import { RegButton, useRequest } from '../../../shared/index.ts'
import { useRecords } from '../records/useRecords.ts'
import { HrOnboarding } from './HrOnboarding.tsx'
import { Introduction } from './Introduction.tsx'

interface HrOfferProps {
  surface: 'chief' | 'settings' | 'teach'
  className: string | undefined
  /** Says what is missing without the HR agent. */
  children: string
}

/** Offers to set up the HR agent, wherever it is needed and missing. */
export function HrOffer({ surface, className, children }: HrOfferProps) {
  const { agents } = useRecords()
  // Read again when the agents change, since it can also be set up elsewhere.
  const config = useRequest(() => window.tavik.hr.getConfig(), [agents.value?.length])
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
        <div className={className}>
          <p className="second">{children}</p>
          <RegButton
            regId={`${surface}.set-up-hr`}
            surface={surface}
            className="button small"
            onClick={() => setOpen(true)}
          >
            Set up HR
          </RegButton>
        </div>
      )}
      {/* Drawn outside of the layout, or it couldn't cover the whole page. */}
      {createPortal(
        <Introduction open={isOpen} label="Meet your HR Agent" onClose={() => setOpen(false)}>
          <HrOnboarding onComplete={complete} />
        </Introduction>,
        document.body,
      )}
    </>
  )
}
