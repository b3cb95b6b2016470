/*
 * Edits how an agent presents itself: its name, icon, color and an optional picture, with a
 * preview at the end. Each control writes its own field through change, and the preview is drawn
 * from the same record, so it follows at once. A picture takes the place of the icon wherever it
 * is drawn, but the icon stays in the record and shows again after the picture is removed.
 */
import type { CSSProperties } from 'react'
import { RegButton, RegClickable, RegField, useAction } from '../../../../shared/index.ts'
import { shrinkPicture } from '../../../lib/shrinkPicture.ts'
import { Choices } from '../../controls/Choices.tsx'
import { WorkButton } from '../../controls/WorkButton.tsx'
import { COLORS, ICONS } from '../choices.ts'
import { Group } from './parts.tsx'
import type { StepProps } from './Step.tsx'
import styles from './Steps.module.css'

/**
 * Shared by the name, icon and color controls. The picture buttons are registered under the plain
 * settings surface instead.
 */
const SURFACE = 'settings:agents/wizard#identity'

export function Identity({ record, change }: StepProps) {
  const { name, icon, color, avatarUrl } = record
  // Runs in three steps: pick a file, read it, shrink it. The record changes only after all three
  // have succeeded, so a cancelled or failed upload leaves the earlier picture in place.
  const upload = useAction(async () => {
    const address = await window.tavik.agents.pickAvatar()
    // Nothing was picked, which is not an error, so it ends without a message.
    if (!address) return
    const chosen = await window.tavik.agents.readAvatar(address)
    // A file that couldn't be read skips the shrinking, and a rejected shrinking becomes null.
    // Both therefore end in the one message below instead of an exception.
    const picture = chosen && (await shrinkPicture(chosen).catch(() => null))
    if (!picture) return { ok: false, error: 'This file can’t be shown as a picture. Choose another one.' }
    change({ avatarUrl: picture })
  })

  // Draws the picture or, if avatarUrl is empty, the icon. The caller gives the shape: the upload
  // row is always round, while the preview is round with a picture and square with an icon. It is
  // hidden from screen readers, as it is only decoration beside the text.
  const picture = (shape: string) => (
    <span className={`${styles.picture} ${shape}`} aria-hidden="true">
      {avatarUrl ? <img src={avatarUrl} alt="" /> : icon}
    </span>
  )

  // The chosen color is handed to the style sheet as the custom property --agent. The cast is
  // needed because CSSProperties doesn't know custom properties.
  return (
    <div className={styles.groups} style={{ '--agent': color } as CSSProperties}>
      <Group caption="Agent Name">
        <RegField
          regId="wizard.agent.name"
          surface={SURFACE}
          label="Agent Name"
          placeholder="e.g. Research Lead"
          className="field"
          data-first-focus
          aria-required
          value={name}
          onChange={event => change({ name: event.target.value })}
        />
      </Group>
      <Group caption="Icon">
        <Choices label="Icon" options={ICONS} value={icon} columns={10} className={styles.icons}>
          {(each, radio) => (
            <RegClickable
              {...radio}
              key={each}
              as="button"
              regId={`settings.wizardIcon.${each}`}
              surface={SURFACE}
              selected={each === icon}
              className={styles.icon}
              onClick={() => change({ icon: each })}
            >
              {each}
            </RegClickable>
          )}
        </Choices>
      </Group>
      <Group caption="Color">
        <Choices label="Color" options={Object.keys(COLORS)} value={color} className={styles.colors}>
          {(each, radio) => (
            <RegClickable
              {...radio}
              key={each}
              as="button"
              regId={`settings.wizardColor.${each}`}
              surface={SURFACE}
              label={COLORS[each]}
              aria-label={COLORS[each]}
              title={COLORS[each]}
              selected={each === color}
              className={styles.color}
              style={{ background: each }}
              onClick={() => change({ color: each })}
            />
          )}
        </Choices>
      </Group>
      <Group caption="Profile Picture (optional)" error={upload.error}>
        <div className={styles.row}>
          {picture(styles.round ?? '')}
          <WorkButton
            regId="settings.upload-image"
            surface="settings"
            className="button"
            underWay={upload.underWay}
            onClick={upload.run}
          >
            Upload image
          </WorkButton>
          {avatarUrl && (
            <RegButton
              regId="settings.remove"
              surface="settings"
              className="button bare"
              onClick={() => change({ avatarUrl: '' })}
            >
              Remove
            </RegButton>
          )}
        </div>
      </Group>
      <Group caption="Preview">
        <div className={styles.row}>
          {picture((avatarUrl ? styles.round : styles.square) ?? '')}
          <span className="title cut" dir="auto">
            {name || 'Agent Name'}
          </span>
        </div>
      </Group>
    </div>
  )
}
