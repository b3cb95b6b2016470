/*
 * Draws a button for each entry of `tabs` and reports the id of the pressed one. It holds no
 * state: the drawer owns `chosen` and hands it back.
 */
import { RegButton } from '../../../shared/index.ts'
import { TabRow } from '../controls/TabRow.tsx'
import styles from './TabBar.module.css'
import { tabs } from './tabs/index.ts'

interface TabBarProps {
  chosen: string
  onChoose(id: string): void
}

/** The row of tabs. The Tab key stops only at the chosen one. */
export function TabBar({ chosen, onChoose }: TabBarProps) {
  // An entry without a `regId` gets one from its id: `memory` becomes `settings.memory`.
  return (
    <TabRow label="Settings" regId="settings.tabs" surface="settings" chosen={chosen} className={styles.bar}>
      {tabs.map(({ id, label, regId = `settings.${id}` }) => (
        <RegButton
          key={id}
          regId={regId}
          surface="settings"
          role="tab"
          aria-selected={id === chosen}
          tabIndex={id === chosen ? 0 : -1}
          className={`tab ${styles.tab}`}
          onClick={() => onChoose(id)}
        >
          {label}
        </RegButton>
      ))}
    </TabRow>
  )
}
