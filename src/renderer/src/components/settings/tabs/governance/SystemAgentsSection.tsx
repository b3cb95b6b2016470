/*
 * Shows the controls for the system's own agents: a button that steps through the pause states, a
 * switch for in-app control, and the section for HR work. Each part makes its own requests and
 * shows its own errors. The pause button takes its label, style and following state from the
 * PAUSES table. Both controls replace the value they hold only after the call to the system has
 * succeeded.
 */
import { CHIEF_PAUSED } from '../../../../../../contract/chief.ts'
import type { PauseState } from '../../../../../../contract/index.ts'
import { ErrorLine, useAction, useRequest } from '../../../../../shared/index.ts'
import { endNotice } from '../../../chat/talk/conversations.ts'
import { WorkButton } from '../../../controls/WorkButton.tsx'
import styles from '../parts.module.css'
import { Section } from '../parts.tsx'
import { SwitchRow, switchTitle } from '../SwitchRow.tsx'
import { HrWork } from './HrWork.tsx'

interface Pause {
  readonly label: string
  readonly look: string | undefined
  readonly hint: string
  /**
   * The state that a click leads to. These links must form a ring, so that repeated clicks come
   * back to running.
   */
  readonly next: PauseState
}

/**
 * Clicks lead from running to chief+hr, then to all, then back to running. The Record type demands
 * an entry for every PauseState, so the lookup in KillSwitch finds one for each.
 */
const PAUSES: Readonly<Record<PauseState, Pause>> = {
  '': { label: 'RUNNING', look: styles.good, hint: 'Click to pause Chief + HR', next: 'chief+hr' },
  'chief+hr': {
    label: 'CHIEF + HR PAUSED',
    look: styles.warning,
    hint: 'Click to also pause the Memory Manager',
    next: 'all',
  },
  all: { label: 'ALL SYSTEM AGENTS PAUSED', look: styles.bad, hint: 'Click to resume all', next: '' },
}

/** The switches that pause the system's own agents, and the work of the HR agent. */
export function SystemAgentsSection() {
  return (
    <>
      <KillSwitch />
      <InAppControl />
      <HrWork />
    </>
  )
}

function KillSwitch() {
  const paused = useRequest(() => window.tavik.system.getPauseState())
  // Before the first read the object is empty and all four names are undefined, so the button
  // shows an ellipsis and is disabled.
  const { label, look, hint, next }: Partial<Pause> = paused.value === undefined ? {} : PAUSES[paused.value]
  const cycle = useAction(async () => {
    // Until the state was read there is no step to take. The check also narrows the type of next
    // for the calls below.
    if (next === undefined) return
    await window.tavik.system.setPauseState(next)
    // Not reached if the call fails, so the old label and the same next step stay in place.
    paused.replace(next)
    // Only the step back to running ends the notice. Going from chief+hr to all leaves it, as
    // Chief is still paused.
    if (next === '') endNotice(CHIEF_PAUSED)
  })
  return (
    <Section caption="SYSTEM AGENT KILL SWITCH">
      <div className={styles.line}>
        <WorkButton
          regId="settings.cycle-pause"
          surface="settings"
          className={`button ${look ?? ''}`}
          disabled={next === undefined}
          underWay={cycle.underWay}
          onClick={cycle.run}
        >
          {label ?? '…'}
        </WorkButton>
        <p className="second">{hint}</p>
      </div>
      <p className="second">
        Regular agents and workflows always keep running. Only system agents (Chief, HR, Memory Manager) are
        affected.
      </p>
      <p className="second">
        Paused, Kaelo doesn’t answer, HR neither teaches nor reports, and the Memory Manager writes no notes.
      </p>
      <ErrorLine>{cycle.error ?? paused.error}</ErrorLine>
    </Section>
  )
}

function InAppControl() {
  const { chief } = window.tavik
  const { value: isOn, error, replace } = useRequest(() => chief.getInAppControlEnabled())
  return (
    <Section caption="CHIEF IN-APP CONTROL">
      <SwitchRow
        regId="settings.ctrl-5"
        title={switchTitle(isOn)}
        isOn={isOn}
        error={error}
        store={async wanted => {
          // The answer of this call isn't used. Once it has succeeded, the wanted value itself
          // becomes the one shown.
          await chief.setInAppControlEnabled(wanted)
          replace(wanted)
        }}
      >
        {isOn === false
          ? 'Chief will not take any in-app actions'
          : 'Chief can operate DuvevOV on your instruction'}
      </SwitchRow>
      {isOn && (
        <p className="second">
          Kill switch, constitution, and Chief's own permissions remain click-only regardless.
        </p>
      )}
    </Section>
  )
}
