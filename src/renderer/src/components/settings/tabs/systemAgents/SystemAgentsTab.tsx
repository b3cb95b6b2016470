/*
 * Shows the chief, the HR agent and the memory manager as cards, and below them whatever the user
 * has opened. Each agent's config has its own request, so one card can fill while another is still
 * waiting; of several errors only the first is shown. The cards report through `setShown`, and
 * `shown` decides between the file panel and the memory manager's settings. The chief's look and
 * voice appear once its config is there.
 */
import { useState } from 'react'
import { ErrorLine, isOpenAfterPress, RegButton, useRequest } from '../../../../../shared/index.ts'
import { C } from '../../../../palette.ts'
import { AgentFilesPanel } from '../../../agentFiles/AgentFilesPanel.tsx'
import { HrOffer } from '../../../onboardingDialogs/HrOffer.tsx'
import { useRecords } from '../../../records/useRecords.ts'
import { MemoryManagerEditSection } from '../memory/MemoryManagerEditSection.tsx'
import { Section } from '../parts.tsx'
import { AgentIdentityCard, USER_FILE, type Viewed } from './AgentIdentityCard.tsx'
import { OverlaySettings } from './OverlaySettings.tsx'
import styles from './SystemAgents.module.css'
import { VoiceBox } from './VoiceBox.tsx'

/**
 * The ids that `AgentFilesPanel` gets for its controls when it is opened from this tab.
 */
const FILE_CONTROLS = {
  tab: 'settings.file-tab',
  content: 'settings.ctrl-4',
  reload: 'settings.reload',
  save: 'settings.save-file',
  close: 'settings.viewing-agent',
}

/** The system's own agents with their private files. */
export function SystemAgentsTab() {
  const chief = useRequest(() => window.tavik.chief.getConfig())
  // It can be set up from here.
  const { agents } = useRecords()
  // The number of agents is a dependency, so when an HR agent is added the config is read again
  // and its card fills without reopening the tab.
  const hr = useRequest(() => window.tavik.hr.getConfig(), [agents.value?.length])
  // The value can be null, which the card doesn't accept, hence the `?? undefined` where it is
  // passed on.
  const memoryManager = useRequest(() => window.tavik.memoryManager.getConfig())
  const { value: paused, error } = useRequest(() => window.tavik.system.getPauseState())
  // One state for both panels, so opening one closes the other. Null shows neither, 'config' the
  // memory manager's settings, and a `Viewed` the files of that agent.
  const [shown, setShown] = useState<Viewed | 'config' | null>(null)
  // Stays undefined until the state was read, and the cards then show no badge. The chief and HR
  // rest in more states than the memory manager, which counts as paused only with 'all'. So its
  // card can say RUNNING while the other two say PAUSED.
  const areResting = paused === undefined ? undefined : paused !== ''
  const close = () => setShown(null)

  // The key of the file panel contains the first file as well as the agent. Going from VIEW FILES
  // to USER.MD of the same chief changes it from `id/undefined` to `id/User.md`, so React mounts a
  // new panel, which begins with that file.
  return (
    <>
      <Section caption="SYSTEM AGENTS">
        <ErrorLine>{chief.error ?? hr.error ?? memoryManager.error ?? error}</ErrorLine>
        <AgentIdentityCard
          icon="⬡"
          jobTitle="APEX AGENT"
          config={chief.value}
          isPaused={areResting}
          agentId={chief.value?.agentId}
          isChief
          onFiles={setShown}
        />
        {chief.value && <OverlaySettings />}
        {chief.value && <VoiceBox />}
        <AgentIdentityCard
          icon="◈"
          jobTitle="HR AGENT"
          config={hr.value}
          isPaused={areResting}
          agentId={hr.value?.agentId}
          onFiles={setShown}
        />
        <HrOffer surface="settings" className={styles.hr}>
          Without an HR agent, nobody looks after the others, and none of them can study.
        </HrOffer>
        <AgentIdentityCard
          icon="◎"
          jobTitle="MEMORY MANAGER"
          config={memoryManager.value ?? undefined}
          isPaused={paused === undefined ? undefined : paused === 'all'}
        >
          <RegButton
            regId="settings.edit-config"
            surface="settings"
            className="button small"
            aria-expanded={shown === 'config'}
            onClick={event => setShown(isOpenAfterPress(shown === 'config', event) ? 'config' : null)}
          >
            EDIT CONFIG
          </RegButton>
        </AgentIdentityCard>
      </Section>
      {shown === 'config' && (
        <Section
          caption="MEMORY MANAGER CONFIG"
          action={
            <RegButton
              regId="settings.show-mm-config"
              surface="settings"
              label="Close the memory manager's settings"
              className="icon-button"
              onClick={close}
            >
              ✕
            </RegButton>
          }
        >
          <MemoryManagerEditSection />
        </Section>
      )}
      {shown && shown !== 'config' && (
        <AgentFilesPanel
          key={`${shown.id}/${shown.first}`}
          agent={shown}
          C={C}
          caption={`${shown.name} — PRIVATE FILES`}
          controls={FILE_CONTROLS}
          readOnlyFiles={shown.isChief ? [USER_FILE] : []}
          first={shown.first}
          onClose={close}
        />
      )}
      <p className="second">Kill switch and health findings → Governance tab.</p>
    </>
  )
}
