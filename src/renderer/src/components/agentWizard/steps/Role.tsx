/*
 * Edits what an agent is responsible for: job title, department, main responsibility and expertise
 * tags. Typed text goes into the record as it is, while a department is checked against the known
 * list first. The last two fields each have a button that runs an enhancement based on the job
 * title and department, so those two come first in the step.
 */
import { DEPARTMENTS } from '../../../../../contract/agents.ts'
import { RegField } from '../../../../shared/index.ts'
import { capitalised } from '../../../lib/wording.ts'
import { RegSelect } from '../../controls/RegSelect.tsx'
import { useEnhancement } from '../useEnhancement.ts'
import { EnhanceBtn, Group } from './parts.tsx'
import type { StepProps } from './Step.tsx'
import styles from './Steps.module.css'

/**
 * Used by the job title and department. The two fields with an enhancement are registered under
 * the plain settings surface.
 */
const SURFACE = 'settings:agents/wizard#role'

export function Role({ record, change }: StepProps) {
  // Each field has an enhancement of its own, so one can be under way or fail without touching the
  // button or the error line of the other.
  const responsibility = useEnhancement('primaryResponsibility', ['jobTitle', 'department'], record, change)
  // Its button stays enabled with no tags typed, since it suggests new ones. The button for the
  // responsibility improves existing text and is therefore disabled while that is empty or only
  // spaces.
  const tags = useEnhancement('expertiseTags', ['jobTitle', 'department'], record, change)

  // Its result is returned from the onChange of the select: an object with ok false and a message
  // for an unknown department, and nothing if the change went through.
  function chooseDepartment(department: string) {
    // The options are built from the same list, so a choice from the menu passes. For any other
    // value, the message names the valid ones and the record stays as it was.
    if (!DEPARTMENTS.includes(department)) {
      return { ok: false, error: `Choose one of these departments: ${DEPARTMENTS.join(', ')}.` }
    }
    // Stores the value from the list; the capitalised form is only for display in the options.
    change({ department })
  }

  return (
    <div className={styles.groups}>
      <Group caption="Job Title">
        <RegField
          regId="wizard.agent.jobTitle"
          surface={SURFACE}
          label="Job Title"
          placeholder="e.g. Senior Research Analyst"
          className="field"
          aria-required
          value={record.jobTitle}
          onChange={event => change({ jobTitle: event.target.value })}
        />
      </Group>
      <Group caption="Department">
        <RegSelect
          regId="wizard.agent.department"
          surface={SURFACE}
          label="Department"
          className="field"
          value={record.department}
          onChange={event => chooseDepartment(event.target.value)}
        >
          {DEPARTMENTS.map(department => (
            <option key={department} value={department}>
              {capitalised(department)}
            </option>
          ))}
        </RegSelect>
      </Group>
      <Group
        caption="Primary Responsibility"
        error={responsibility.error}
        action={
          <EnhanceBtn
            label="Enhance"
            loading={responsibility.underWay}
            disabled={!record.primaryResponsibility.trim()}
            onClick={responsibility.run}
          />
        }
      >
        <RegField
          multiline
          ref={responsibility.ref}
          regId="settings.describe-what-this-agent-does"
          surface="settings"
          label="Primary Responsibility"
          placeholder="Describe what this agent does."
          className="field"
          rows={3}
          value={record.primaryResponsibility}
          onChange={event => change({ primaryResponsibility: event.target.value })}
        />
      </Group>
      <Group
        caption="Expertise Tags (comma-separated)"
        error={tags.error}
        action={<EnhanceBtn label="Suggest" loading={tags.underWay} onClick={tags.run} />}
      >
        <RegField
          ref={tags.ref}
          regId="settings.expertise-tags"
          surface="settings"
          label="Expertise Tags, separated by commas"
          placeholder="research, synthesis, competitive analysis"
          className="field"
          value={record.expertiseTags}
          onChange={event => change({ expertiseTags: event.target.value })}
        />
      </Group>
    </div>
  )
}
