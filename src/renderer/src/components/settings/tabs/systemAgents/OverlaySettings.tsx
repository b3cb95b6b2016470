import type { CSSProperties } from 'react'
import type { OverlayPrefs } from '../../../../../../contract/index.ts'
import { ACCENT_SWATCHES } from '../../../../../../contract/overlay.ts'
import { RegButton, RegSlider, useAction, useRequest } from '../../../../../shared/index.ts'
import { ErrorLine } from '../../../controls/ErrorLine.tsx'
import { Section } from '../parts.tsx'
import styles from './OverlaySettings.module.css'

type Factor = {
  [Field in keyof OverlayPrefs]: OverlayPrefs[Field] extends number ? Field : never
}[keyof OverlayPrefs]

interface Range {
  readonly regId: string
  readonly label: string
  readonly field: Factor
  /** In percent. */
  readonly least: number
  readonly most: number
  readonly step: number
}

const range = (
  number: number,
  label: string,
  field: Factor,
  least: number,
  most: number,
  step = 5,
): Range => ({ regId: `settings.update-${number}`, label, field, least, most, step })

const BEFORE_ACCENT = [
  range(2, 'OPACITY WHEN UNFOCUSED', 'unfocusedOpacity', 10, 60),
  range(3, 'OVERLAY SIZE', 'sizeScale', 75, 125),
  range(4, 'ANIMATION INTENSITY', 'animationIntensity', 0, 100, 10),
]
const AFTER_ACCENT = [
  range(6, 'GLOW INTENSITY', 'glowIntensity', 0, 160),
  range(7, 'PARTICLE DENSITY', 'particleDensity', 0, 180),
  range(8, 'RING SPEED', 'ringSpeed', 0, 220),
]

/** What the accent colours are called, in their order. */
const COLOR_NAMES = ['Cyan', 'Orange', 'Violet', 'Green']

/** How Kaelo looks on the desktop. Each change is seen there at once. */
export function OverlaySettings() {
  const { overlay } = window.tavik
  const { value: prefs, error, replace, again } = useRequest(() => overlay.getPrefs())
  const orb = useRequest(() => overlay.getWindowState())
  const move = useAction(() => overlay.resetPosition())
  const preview = useAction((size: string) => overlay.requestResize(size))
  const update = useAction((patch: Partial<OverlayPrefs>) => overlay.setPrefs(patch))
  if (!prefs) return <ErrorLine>{error}</ErrorLine>

  // At once: while a slider is drawn, an answer would throw it back to where it was.
  async function change(patch: Partial<OverlayPrefs>) {
    replace({ ...(prefs as OverlayPrefs), ...patch })
    const answer = await update.run(patch)
    if ('error' in answer) await again()
    return answer
  }

  const slider = (each: Range) => (
    <Slider
      key={each.field}
      {...each}
      percent={Math.round(prefs[each.field] * 100)}
      onChange={percent => change({ [each.field]: percent / 100 })}
    />
  )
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
        {BEFORE_ACCENT.map(slider)}
        <span className="caption">ACCENT</span>
        <div className={styles.swatches}>
          {ACCENT_SWATCHES.map((color, index) => (
            <RegButton
              key={color}
              regId={`settings.update-5.${color}`}
              surface="settings"
              label={`Accent: ${COLOR_NAMES[index]}`}
              title={color}
              className={styles.swatch}
              style={{ '--color': color } as CSSProperties}
              aria-pressed={color === prefs.accentColor}
              onClick={() => change({ accentColor: color })}
            />
          ))}
        </div>
        {AFTER_ACCENT.map(slider)}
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
      <ErrorLine>{update.error ?? move.error ?? preview.error}</ErrorLine>
    </Section>
  )
}

const PREVIEWS = [
  { regId: 'settings.orb', text: 'ORB', size: 'minimized' },
  { regId: 'settings.rings', text: 'RINGS', size: 'ambient' },
  { regId: 'settings.particles', text: 'PARTICLES', size: 'full' },
]

interface SliderProps extends Range {
  percent: number
  onChange(percent: number): unknown
}

function Slider({ regId, label, least, most, step, percent, onChange }: SliderProps) {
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
