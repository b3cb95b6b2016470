import { AnimatePresence, useIsPresent, useReducedMotion } from 'motion/react'
import * as m from 'motion/react-m'
import { useState } from 'react'
import { Icon } from '../../../shared/icons.tsx'
import { CloseBtn } from './CloseBtn.tsx'
import { KeepState } from './kept.tsx'
import styles from './SettingsPanel.module.css'
import { TabBar } from './TabBar.tsx'
import { useFilesTarget, useWizardTarget } from './tabs/agents/targets.ts'
import { WizardShell } from './tabs/agents/WizardShell.tsx'
import { tabs } from './tabs/index.ts'

interface SettingsPanelProps {
  onClose(): void
  /** "settings:" and the id of a tab. The tab is chosen whenever this changes. */
  navigateTo?: string
}

/** The content of the settings drawer. Its state begins anew each time that it is opened. */
export function SettingsPanel(props: SettingsPanelProps) {
  return (
    <KeepState>
      <Drawer {...props} />
    </KeepState>
  )
}

function Drawer({ onClose, navigateTo = '' }: SettingsPanelProps) {
  const [chosen, setChosen] = useState('providers')
  const [followed, setFollowed] = useState('')
  if (navigateTo !== followed) {
    setFollowed(navigateTo)
    if (navigateTo) setChosen(navigateTo.replace('settings:', ''))
  }
  const [, showFilesOf] = useFilesTarget()
  const choose = (id: string) => {
    if (id === 'agents') showFilesOf(null)
    setChosen(id)
  }
  const [wizardTarget] = useWizardTarget()
  const open = useIsPresent()
  const still = useReducedMotion()
  const { label, body: Body } = tabs.find(tab => tab.id === chosen) ?? {}

  return (
    <>
      <header className={styles.head}>
        <Icon name="gear" />
        <h2 className={styles.title}>SYSTEM CONFIG</h2>
        {/* The wizard's close button has the same id and takes it over. The changed key has this one register again
            afterwards. */}
        <CloseBtn key={String(wizardTarget === null)} label="Close settings" onClick={onClose} />
      </header>
      <TabBar chosen={chosen} onChoose={choose} />
      <div className={styles.body} role="tabpanel" aria-label={label}>
        <AnimatePresence mode="wait" initial={false}>
          <m.div
            key={chosen}
            initial={{ opacity: 0, y: 8 }}
            animate={{ opacity: 1, y: 0 }}
            exit={{ opacity: 0 }}
            transition={{ duration: still ? 0 : 0.15 }}
          >
            {Body && <Body />}
          </m.div>
        </AnimatePresence>
      </div>
      <WizardShell open={open} onCloseSettings={onClose} />
    </>
  )
}
