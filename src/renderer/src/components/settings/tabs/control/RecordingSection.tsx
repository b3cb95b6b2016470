/*
 * Lets the user choose how computer-use work is recorded and how long recordings are kept, and
 * lists the recordings below. Choices collect as unsaved edits on top of the stored configuration,
 * and nothing is written until the save button runs. Saving sends both values, takes the answer as
 * the new stored configuration and then reads the session list again. That list request is made
 * here and handed to RecordedSessions, so that a save can refresh what is shown there.
 */
import { useState } from 'react'
import type { ControlConfig } from '../../../../../../contract/index.ts'
import {
  ErrorLine,
  RegButton,
  RegSlider,
  RegToggle,
  useAction,
  useRequest,
} from '../../../../../shared/index.ts'
import { counted, plural } from '../../../../lib/wording.ts'
import { Section } from '../parts.tsx'
import styles from './Control.module.css'
import { RecordedSessions } from './RecordedSessions.tsx'

/**
 * The radio buttons appear in this order. The first entry of each tuple is the value that is saved
 * and also ends the ids, such as recording-mode-video, while the other two are only shown.
 */
const MODES: readonly (readonly [
  mode: ControlConfig['recordingMode'],
  label: string,
  description: string,
])[] = [
  ['off', 'Off', 'No session data stored.'],
  ['screenshots', 'Screenshots', 'Desktop screenshot saved before each action. Stored locally only.'],
  ['video', 'Full video', 'Screen recording for each session. Stored locally only.'],
]

const LONGEST_DAYS = 30
const SAVED_MS = 2000

/** Settings for recording the work in other applications, and the recordings themselves. */
export function RecordingSection() {
  const stored = useRequest(() => window.tavik.control.getConfig())
  const sessions = useRequest(() => window.tavik.control.recordingList())
  // Holds just the fields touched since the last save, so untouched ones keep following the stored
  // value.
  const [edited, setEdited] = useState<Partial<ControlConfig>>({})
  const [wasSaved, setSaved] = useState(false)
  // Later spreads win: edits cover stored values, and these cover the defaults used until the
  // first answer. With 14 days stored and 3 chosen on the slider, retentionDays is 3 while
  // recordingMode is still the stored one.
  const { recordingMode, retentionDays }: ControlConfig = {
    recordingMode: 'off',
    retentionDays: 7,
    ...stored.value,
    ...edited,
  }
  // Compares values rather than asking whether edited has entries: moving the slider from 7 to 10
  // and back to 7 leaves nothing unsaved. Before the configuration has been read, nothing counts
  // as changed.
  const isChanged = Object.entries({ recordingMode, retentionDays }).some(
    ([name, value]) => stored.value && stored.value[name as keyof ControlConfig] !== value,
  )
  // An edit made while the tick still shows takes it away at once.
  const isSaved = wasSaved && !isChanged
  const save = useAction(async () => {
    // If setConfig fails, the lines below don't run: the edits stay and the button doesn't say
    // saved. Replacing the stored value goes together with dropping the edits, since without it
    // the old settings would show again.
    stored.replace(await window.tavik.control.setConfig({ recordingMode, retentionDays }))
    setEdited({})
    setSaved(true)
    setTimeout(() => setSaved(false), SAVED_MS)
    // If the time was made shorter, older recordings have been deleted.
    await sessions.again()
  })

  return (
    <>
      <Section caption="COMPUTER-USE RECORDING">
        <p className="second">
          All recordings are stored locally only and never transmitted. You can review or delete them at any
          time.
        </p>
        <fieldset className={styles.modes}>
          {/* In a small window, the button to save it is out of sight. */}
          <legend className="caption">
            RECORDING MODE
            {stored.value && stored.value.recordingMode !== recordingMode && ' — NOT SAVED YET'}
          </legend>
          {MODES.map(([mode, label, description]) => (
            <label key={mode} htmlFor={`recording-mode-${mode}`} className={styles.mode}>
              <RegToggle
                regId={`settings.mode.${mode}`}
                surface="settings"
                id={`recording-mode-${mode}`}
                label={label}
                type="radio"
                name="recording-mode"
                checked={recordingMode === mode}
                onChange={() => setEdited(last => ({ ...last, recordingMode: mode }))}
              />
              <span>
                <span className="title">{label}</span>
                <span className="second">{description}</span>
              </span>
            </label>
          ))}
        </fieldset>
        <h4 className="caption">RETENTION — {counted(retentionDays, 'DAY', 'DAYS')}</h4>
        <RegSlider
          regId="settings.retention"
          surface="settings"
          label="Days to keep recordings"
          min={1}
          max={LONGEST_DAYS}
          step={1}
          value={retentionDays}
          onChange={days => setEdited(last => ({ ...last, retentionDays: days }))}
        />
        <p className="second">
          Recordings older than {retentionDays} {plural(retentionDays, 'day')} are automatically deleted.
        </p>
        <RegButton
          regId="settings.save-config"
          surface="settings"
          className="button primary"
          disabled={save.underWay || isSaved}
          onClick={() => save.run()}
        >
          {save.underWay ? 'SAVING…' : isSaved ? 'SAVED ✓' : 'SAVE SETTINGS'}
        </RegButton>
        {isChanged && !save.underWay && (
          <p className="second" role="status">
            Unsaved changes
          </p>
        )}
        <ErrorLine>{save.error ?? stored.error}</ErrorLine>
        <p className="second">
          <strong>Privacy disclosure:</strong> Session recordings capture what was visible on your screen
          during computer-use actions. All data is stored exclusively on your local machine in your workspace
          directory. No recording is transmitted to any server. The one exception is a task that runs: its
          screenshots are sent to your configured AI provider for analysis. Recordings do not include audio.
          You can delete individual sessions or all recordings at any time.
        </p>
      </Section>
      <RecordedSessions sessions={sessions} />
    </>
  )
}
