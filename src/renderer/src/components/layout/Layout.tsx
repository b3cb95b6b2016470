import { useCallback, useEffect, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { isByKey } from '../../lib/keyboard.ts'
import { useDays } from '../../lib/today.ts'
import { useMedia } from '../../lib/useMedia.ts'
import { Agents } from '../agents/Agents.tsx'
import { Chat } from '../chat/Chat.tsx'
import { Modal } from '../layers/Modal.tsx'
import { uncover } from '../layers/useLayer.ts'
import { followMeeting } from '../meeting/meeting.ts'
import { RecordsProvider } from '../records/RecordsProvider.tsx'
import { SettingsPanel } from '../settings/SettingsPanel.tsx'
import { Slot } from '../slots.tsx'
import { TitleBar } from '../titlebar/TitleBar.tsx'
import { type ViewName, views } from '../views/index.ts'
import { IconBadge, useRunNotices } from '../views/workflows/runs/notices.ts'
import { followVoice } from '../voice/follow.ts'
import { News } from '../work/News.tsx'
import { WorkProvider } from '../work/WorkProvider.tsx'
import { Boundary } from './Boundary.tsx'
import styles from './Layout.module.css'
import { Navigation } from './Navigation.tsx'
import { enterPane, usePaneKeys } from './panes.ts'

/** The working layout below the title bar: agents, chat, the chosen view and the navigation. */
export function Layout() {
  return (
    <RecordsProvider>
      <WorkProvider>
        <Panes />
      </WorkProvider>
    </RecordsProvider>
  )
}

function Panes() {
  const [shown, setShown] = useState<ViewName>('telemetry')
  const [settingsOpen, setSettingsOpen] = useState(false)
  const [settingsTab, setSettingsTab] = useState('')
  const narrow = useMedia('(width < 1120px)')
  const layout = useRef<HTMLDivElement>(null)
  const pane = useRef<HTMLElement>(null)
  useDays()
  usePaneKeys(layout)
  useRunNotices()
  useEffect(followVoice, [])
  useEffect(followMeeting, [])

  const View = views[shown].component
  // Here the agents are folded, and the chat lies at the foot of the window. The canvas for workflows needs the width,
  // and so does every view if a small window has text of twice the size.
  const isTight = useMedia('(width < 640px)')
  const wide = shown === 'workflows' || isTight
  const openSettings = () => setSettingsOpen(true)
  const openAgentSettings = useCallback(() => {
    setSettingsTab('settings:agents')
    setSettingsOpen(true)
  }, [])
  const closeSettings = () => {
    setSettingsOpen(false)
    setSettingsTab('')
  }
  // The chief, or a notification, can choose a view while the settings cover it.
  const show = (view: ViewName) => {
    // This has to be read before the view is drawn, since its new controls can already get the focus.
    const isEntered = isByKey()
    flushSync(() => {
      if (pane.current) uncover(pane.current)
      setShown(view)
    })
    if (isEntered && pane.current) enterPane(pane.current)
  }

  return (
    <>
      <div ref={layout} className={styles.layout} data-wide-view={wide || undefined}>
        <TitleBar onOpenSettings={openSettings} />
        <aside className={styles.agents} aria-label="Agents">
          <Boundary part="The agents">
            <Agents folded={narrow || wide} onHire={openAgentSettings} />
          </Boundary>
        </aside>
        <main className={styles.chat} aria-label="Chat" data-tvk-read-surface="chat">
          <Boundary part="The chat">
            <Chat lying={wide} />
          </Boundary>
        </main>
        <section
          ref={pane}
          className={styles.view}
          aria-label={views[shown].label}
          data-tvk-read-surface="secondary"
        >
          <Boundary key={shown} part="This view">
            <View />
          </Boundary>
          <Boundary part="This sheet">
            <Slot name="overView" />
          </Boundary>
        </section>
        <Navigation shown={shown} onShow={show} onOpenSettings={openSettings} />
      </div>
      <News />
      <IconBadge />
      <Modal
        open={settingsOpen}
        label="System config"
        layer="settings"
        width={540}
        readSurface="settings"
        opener="app.openSettings"
        onClose={closeSettings}
      >
        <Boundary part="The settings">
          <SettingsPanel onClose={closeSettings} navigateTo={settingsTab} />
        </Boundary>
      </Modal>
      <Slot name="dialogs" />
    </>
  )
}
