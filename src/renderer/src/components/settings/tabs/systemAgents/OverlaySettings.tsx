/*
 * Edits the stored look of the orb and sends it commands for its place and size. Each control
 * passes just the field it changes to `change` and is drawn from `prefs`. The sliders work in
 * percent, while `prefs` holds fractions, so values are converted on the way in and out. Resetting
 * the position and the previews are actions of their own and leave `prefs` alone; all errors share
 * the line at the bottom, where the first one present is shown.
 */
import { ErrorLine, RegButton, RegSlider, useAction, useRequest } from '../../../../../shared/index.ts'
import { AccentSwatches } from '../../../../../shared/orb/AccentSwatches.tsx'
import { AFTER_ACCENT, BEFORE_ACCENT, type Range } from '../../../../../shared/orb/look.ts'
import { useOrbPrefs } from '../../../../../shared/orb/useOrbPrefs.ts'
import { Section } from '../parts.tsx'
import styles from './OverlaySettings.module.css'

/** Settings for how Kaelo looks on the desktop. Each change can be seen there at once. */
export function OverlaySettings() {
  const { overlay } = window.tavik
  const { prefs, error, change } = useOrbPrefs()
  // Asked only to learn whether there is an orb: null brings up the note about the browser, while
  // an undefined value doesn't.
  const orb = useRequest(() => overlay.getWindowState())
  const move = useAction(() => overlay.resetPosition())
  const preview = useAction((size: string) => overlay.requestResize(size))
  // Has to stay below the hooks, since React needs the same hooks in the same order at each
  // render. What follows can rely on `prefs` being there.
  if (!prefs) return <ErrorLine>{error}</ErrorLine>

  /** The ids of the sliders are numbered, beginning with `first`. */
  const sliders = (ranges: readonly Range[], first: number) =>
    ranges.map((each, index) => (
      <Slider
        key={each.field}
        regId={`settings.update-${first + index}`}
        {...each}
        percent={Math.round(prefs[each.field] * 100)}
        onChange={percent => change({ [each.field]: percent / 100 })}
      />
    ))
  // The ids of the sliders leave a gap for the accent: the first group counts from 2, the accent
  // has 5, the second group counts from 6. The first group has room for three ranges, as a fourth
  // would get 2 + 3 = 5, the id of the accent.
  return (
    <Section caption="VISUAL PRESENCE">
      {orb.value === null && (
        <p className="empty">DuvevOV runs in a browser here, which can’t show the orb on the desktop.</p>
      )}
      <div className={styles.settings}>
        <span className="caption">KEEP VISIBLE WHEN UNFOCUSED</span>
        <RegButton
          regId="settings.update"
          surface="settings"
          className={`button small ${styles.pin}`}
          aria-pressed={prefs.pinned}
          onClick={() => change({ pinned: !prefs.pinned })}
        >
          {prefs.pinned ? 'PINNED' : 'PIN'}
        </RegButton>
        {sliders(BEFORE_ACCENT, 2)}
        <span className="caption">ACCENT</span>
        <AccentSwatches
          regId="settings.update-5"
          surface="settings"
          chosen={prefs.accentColor}
          onChoose={accentColor => change({ accentColor })}
        />
        {sliders(AFTER_ACCENT, 6)}
      </div>
      <p className="second">A new size shows when DuvevOV is started again.</p>
      <div className={styles.line}>
        <RegButton
          regId="settings.reset-position"
          surface="settings"
          className="button small"
          onClick={move.run}
        >
          RESET POSITION
        </RegButton>
        {PREVIEWS.map(({ regId, text, size }) => (
          <RegButton
            key={size}
            regId={regId}
            surface="settings"
            className="button small"
            onClick={() => preview.run(size)}
          >
            {text}
          </RegButton>
        ))}
      </div>
      <ErrorLine>{error ?? move.error ?? preview.error}</ErrorLine>
    </Section>
  )
}

/**
 * `size` is what `requestResize` receives, `text` only what the button says. The list may stand
 * below the component, since it is read only when that renders.
 */
const PREVIEWS = [
  { regId: 'settings.orb', text: 'ORB', size: 'minimized' },
  { regId: 'settings.rings', text: 'RINGS', size: 'ambient' },
  { regId: 'settings.particles', text: 'PARTICLES', size: 'full' },
]

/**
 * Takes over the fields of a `Range`, so the caller can spread one into the slider.
 */
interface SliderProps extends Range {
  regId: string
  /**
   * A whole number: a stored 0.85 arrives as 85. `least` and `most` go to the same slider, so they
   * are percentages as well.
   */
  percent: number
  /**
   * Receives a percentage, which the caller divides by 100: 40 is stored as 0.4.
   */
  onChange(percent: number): unknown
}

function Slider({ regId, label, least, most, step, percent, onChange }: SliderProps) {
  // A fragment, so that caption and slider become direct children of the `settings` container,
  // like the other captions and controls there.
  return (
    <>
      <span className="caption">{label}</span>
      <div className={styles.range}>
        <RegSlider
          regId={regId}
          surface="settings"
          label={label}
          min={least}
          max={most}
          step={step}
          value={percent}
          onChange={onChange}
        />
        <span className={`value ${styles.percent}`}>{percent}%</span>
      </div>
    </>
  )
}
