/*
 * Edits how an agent works and writes: tone, output format, work style and an optional system
 * prompt of its own. Each control sends just its own field to change and shows the value that
 * comes back in the record. The work style can also be written for the user, by the button in its
 * caption.
 */
import { RegField } from '../../../../shared/index.ts'
import { FORMATS, TONES } from '../choices.ts'
import { useEnhancement } from '../useEnhancement.ts'
import { EnhanceBtn, Group, RadioRow } from './parts.tsx'
import type { StepProps } from './Step.tsx'
import styles from './Steps.module.css'

export function Profile({ record, change }: StepProps) {
  // The first name is the field to be written, the list holds the fields that go with it. One of
  // them, jobTitle, is edited in the Role step, so this relies on the record being shared between
  // the steps.
  const workStyle = useEnhancement('workStyle', ['jobTitle', 'tone', 'outputFormat'], record, change)
  // The ref from useEnhancement must stay on the Work Style field, and its error and underWay
  // belong to the same group, so that a failure shows under the text it concerns.
  return (
    <div className={styles.groups}>
      <Group caption="Tone">
        <RadioRow label="Tone" options={TONES} value={record.tone} onChange={tone => change({ tone })} />
      </Group>
      <Group caption="Output Format">
        <RadioRow
          label="Output Format"
          options={FORMATS}
          value={record.outputFormat}
          onChange={outputFormat => change({ outputFormat })}
        />
      </Group>
      <Group
        caption="Work Style"
        error={workStyle.error}
        action={<EnhanceBtn label="Write for me" loading={workStyle.underWay} onClick={workStyle.run} />}
      >
        <RegField
          multiline
          ref={workStyle.ref}
          regId="settings.describe-how-this-agent-approaches"
          surface="settings"
          label="Work Style"
          placeholder="Describe how this agent approaches its work…"
          className="field"
          rows={4}
          value={record.workStyle}
          onChange={event => change({ workStyle: event.target.value })}
        />
      </Group>
      <Group caption="System Prompt Override (optional)">
        <RegField
          multiline
          regId="settings.leave-blank-to-auto-generate-from-"
          surface="settings"
          label="System Prompt Override"
          placeholder="Leave blank to auto-generate from role + profile"
          className={`field ${styles.code}`}
          rows={5}
          value={record.systemPromptOverride}
          onChange={event => change({ systemPromptOverride: event.target.value })}
        />
      </Group>
    </div>
  )
}
