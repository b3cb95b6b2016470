/*
 * Offers the voices for choosing and plays the stored one. It keeps no state: a click saves the
 * voice's id through `change`, and the mark moves when the new config comes back from the
 * component that called the hook. The test button stays below in each case, whether the voices are
 * being fetched, are absent or are listed.
 */
import { ErrorLine, RegButton, RegClickable } from '../../../../../shared/index.ts'
import styles from './Sound.module.css'
import type { VoiceSettings } from './useVoiceSettings.ts'

/** The list of voices, and a button that plays the chosen one. */
export function VoicePickerPanel({ config, voices, sample, change }: VoiceSettings) {
  // A string even without a config, so neither the comparison in the list nor `sample.play` has to
  // deal with undefined.
  const chosen = config?.voiceCharacterId ?? ''
  // Empty while the voices are being fetched as well as after a failure. That is why `underWay` is
  // checked first below: otherwise the failure text would show during each first fetch.
  const list = voices.value?.voices ?? []
  return (
    <>
      {voices.underWay && <p className="empty">Fetching voices…</p>}
      {!voices.underWay && list.length === 0 && (
        <>
          <p className="empty">Could not load voices. Check your provider key in Connections.</p>
          <ErrorLine>{voices.error}</ErrorLine>
        </>
      )}
      {!voices.underWay && list.length > 0 && (
        <div className={styles.voices}>
          {list.map(({ voice_id: id, name, description, category }) => (
            <RegClickable
              key={id}
              regId={`settings.select.${id}`}
              surface="settings"
              label={name}
              selected={id === chosen}
              className={styles.voice}
              onClick={() => change.run({ voiceCharacterId: id })}
            >
              <span className="title cut">{name}</span>
              <span className="second cut">{description ?? category}</span>
            </RegClickable>
          ))}
        </div>
      )}
      <RegButton
        regId="settings.on-test-2"
        surface="settings"
        className="button"
        disabled={sample.isTesting}
        onClick={() => sample.play(chosen)}
      >
        {sample.isTesting ? '▶ TESTING…' : sample.isPlaying ? '▶ PLAYING…' : '▶ TEST VOICE'}
      </RegButton>
      <ErrorLine>{sample.error}</ErrorLine>
    </>
  )
}
