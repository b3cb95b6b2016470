import { useState } from 'react'
import { createPortal } from 'react-dom'
import { RegButton, useRequest } from '../../../shared/index.ts'
import { useRecords } from '../records/useRecords.ts'
import { HrOnboarding } from './HrOnboarding.tsx'
import { Introduction } from './Introduction.tsx'

interface HrOfferProps {
  surface: 'chief' | 'teach'
  className: string | undefined
  /** What is missing without it. */
  children: string
}

/** Stands where the HR agent is needed, as long as it isn't set up. */
export function HrOffer({ surface, className, children }: HrOfferProps) {
  const { agents } = useRecords()
  // It can be set up elsewhere, too.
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
      {/* Inside a pane it could not lie over the whole page. */}
      {createPortal(
        <Introduction open={isOpen} label="Meet your HR Agent" onClose={() => setOpen(false)}>
          <HrOnboarding onComplete={complete} />
        </Introduction>,
        document.body,
      )}
    </>
  )
}
