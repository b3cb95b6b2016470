import { type CSSProperties, useEffect } from 'react'
import type { ChiefStateChange } from '../../contract/index.ts'
import { DEFAULT_PREFS } from '../../contract/overlay.ts'
import { BrandMark, toggleMaximized, useRequest, WindowControls } from '../shared/index.ts'
import { useOrbPrefs } from '../shared/orb/useOrbPrefs.ts'
import { Announcements } from '../shared/spoken/Announcements.tsx'
import styles from './CockpitApp.module.css'
import { HudZone } from './HudZone.tsx'
import { SettingsDrawer } from './settings/SettingsDrawer.tsx'
import { useDrawer } from './settings/useDrawer.ts'
import { useVoice } from './settings/useVoice.ts'
import { TelemetryZone } from './TelemetryZone.tsx'
import { TranscriptZone } from './transcript/TranscriptZone.tsx'
import { useTalk } from './useTalk.ts'
import { VoiceStrip } from './VoiceStrip.tsx'

/** Shows what Kaelo does, who is heard and what is said. The user holds its orb to talk. */
export function CockpitApp() {
  const presence = usePresence()
  const sessionId = useSession()
  const look = useOrbPrefs()
  const voice = useVoice()
  const talk = useTalk()
  const drawer = useDrawer(voice.again)
  const prefs = look.prefs ?? (look.error ? DEFAULT_PREFS : undefined)
  // The user's colour takes the place of cyan on the whole page.
  const accent = { '--cyan': prefs?.accentColor } as CSSProperties

  return (
    <div className={styles.cockpit} style={accent} data-drawer={drawer.isOpen || undefined}>
      <CockpitTitleBar />
      <aside className={styles.left} aria-label="Telemetry and transcript">
        <TelemetryZone state={presence.state} sessionId={sessionId} />
        <TranscriptZone key={sessionId} sessionId={sessionId} />
      </aside>
      <main className={styles.centre} aria-label="Orb">
        <HudZone presence={presence} prefs={prefs} talk={talk} />
        <VoiceStrip presence={presence} voice={voice} talk={talk} />
      </main>
      <SettingsDrawer drawer={drawer} voice={voice} look={look} />
      {/* Announcements repeat the transcript, so they are only there for a conversation: before the user has signed
          in, nobody may read it. */}
      <Announcements key={sessionId} />
    </div>
  )
}

/**
 * The title bar. It is dragged and double-clicked to move and enlarge the window, so its texts let the pointer through.
 */
function CockpitTitleBar() {
  const { platform } = window.tavik
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: as on the system's own title bars
    <header className={styles.bar} data-platform={platform} onDoubleClick={toggleMaximized}>
      <BrandMark compact />
      <div className={styles.buttons}>
        <WindowControls platform={platform} textColor="var(--text-dim)" />
      </div>
    </header>
  )
}

/** What the chief is doing now. */
function usePresence(): ChiefStateChange {
  const { overlay } = window.tavik
  const { value, replace } = useRequest(() => overlay.getState())
  useEffect(() => overlay.onStateChange(replace), [overlay, replace])
  return value ?? { state: 'idle' }
}

/** The conversation that the main window shows. */
function useSession(): string | null {
  const { overlay } = window.tavik
  const { value, replace } = useRequest(() => overlay.getConsoleInfo())
  useEffect(() => overlay.onConsoleInfo(replace), [overlay, replace])
  return value?.sessionId ?? null
}
