/*
 * Shows one skill that is installed for an agent, with its source, the audits recorded at install
 * and buttons to view or uninstall it. The row keeps no state: the parent hears of presses through
 * onView and onUninstall, and opens the text by setting isViewed.
 */
import type { InstalledSkill } from '../../../../../../contract/index.ts'
import { workOfSkill } from '../../../../../../contract/skills.ts'
import { RegButton } from '../../../../../shared/index.ts'
import { plainDay } from '../../../../lib/wording.ts'
import { Audits, mayDiffer } from '../../../chat/skills/Audits.tsx'
import { InstalledText } from '../../../chat/skills/InstalledText.tsx'
import { Facts } from '../../../controls/Facts.tsx'
import styles from './Skills.module.css'

interface SkillRowProps {
  skill: InstalledSkill
  agentName: string
  isViewed: boolean
  onView(): void
  onUninstall(): void
}

export function SkillRow({ skill, agentName, isViewed, onView, onUninstall }: SkillRowProps) {
  // skillId isn't the same field as skill.id. Viewing goes by skillId, together with the agent's
  // id for the text, while the uninstall button is registered under skill.id.
  const { skillId, slug, sourceName, skillSource, pinnedCommit, installedAt, catalogHashComparison } = skill
  // A pinned commit is cut to its first 10 characters, with an @ in front, and without one that
  // fact is empty. The note on a differing snapshot depends on mayDiffer alone. InstalledText is
  // mounted only while isViewed is set, so closing the text discards its state.
  return (
    <li className={styles.skill} aria-label={`${slug} of ${agentName}`} data-tvk-work-of={workOfSkill(skill)}>
      <p className={styles.head}>
        <span className="title">{slug}</span>
        <span className="badge" title={agentName}>
          <span className="cut" dir="auto">
            {agentName}
          </span>
        </span>
        <time className="value" dateTime={installedAt}>
          {plainDay(installedAt)}
        </time>
      </p>
      <p className="value">
        <Facts of={[sourceName, skillSource, pinnedCommit && `@${pinnedCommit.slice(0, 10)}`]} />
      </p>
      <Audits of={skill.auditSnapshot} none="No audits at install" />
      {mayDiffer(catalogHashComparison) && (
        <p className="second">audited snapshot may differ from installed commit ({catalogHashComparison})</p>
      )}
      <div className={styles.acts}>
        <RegButton
          regId={`skillLib.view.${skillId}`}
          surface="settings:skills"
          className="button small"
          onClick={onView}
        >
          VIEW CONTENT
        </RegButton>
        <RegButton
          regId={`skillLib.uninstall.${skill.id}`}
          surface="settings:skills"
          className="button small destructive bare"
          onClick={onUninstall}
        >
          UNINSTALL
        </RegButton>
      </div>
      {isViewed && <InstalledText agentId={skill.agentId} skillId={skillId} height={260} />}
    </li>
  )
}
