/*
 * Lists the installed skills, a row for each, and removes one after the user has confirmed it. The
 * skills and the note above them come from two separate requests; the agent records only supply
 * names. A row's uninstall button removes nothing yet: it puts the skill into `leaving`, and that
 * opens the dialog. Confirming there runs `uninstall`, which removes the skill, closes the viewed
 * text and reads the list again.
 */
import { useState } from 'react'
import { createPortal } from 'react-dom'
import type { InstalledSkill } from '../../../../../../contract/index.ts'
import { GRADUATION } from '../../../../../../contract/skills.ts'
import { ErrorLine, useRequest } from '../../../../../shared/index.ts'
import { Confirmation } from '../../../layers/Confirmation.tsx'
import { useRecords } from '../../../records/useRecords.ts'
import { SkillRow } from './SkillRow.tsx'
import styles from './Skills.module.css'

/** The skills of all agents: their texts, where they come from, and a button to remove them. */
export function SkillsTab() {
  const skills = useRequest(() => window.tavik.skillsLib.list())
  const place = useRequest(() => window.tavik.skillsLib.whereTheyLie())
  const agents = useRecords().agents.value
  // Holds a single `skillId`, so viewing another skill replaces the one before.
  const [viewed, setViewed] = useState<string | null>(null)
  // Keeps the whole skill, since the dialog words its question by slug, agent and source, and
  // `uninstall` needs both ids. Null keeps the dialog closed.
  const [leaving, setLeaving] = useState<InstalledSkill | null>(null)
  // Undefined while the agents are unread or when none has this id. Rows then show the first eight
  // characters of the id, so 'a1b2c3d4-e5f6' becomes 'a1b2c3d4'; the dialog shows it in full.
  const nameOf = (id: string) => agents?.find(agent => agent.id === id)?.name

  const uninstall = async () => {
    if (!leaving) return
    // If this fails, the steps below are skipped: the viewed text stays open and the list isn't
    // read again.
    await window.tavik.skillsLib.uninstall(leaving.agentId, leaving.skillId)
    setViewed(null)
    // The rows are drawn from `skills.value`, so the removed skill would stay in the list without
    // this.
    await skills.again()
  }

  return (
    <>
      <h3 className="caption">SKILL LIBRARY — INSTALLED SKILLS PER AGENT</h3>
      {place.value && <p className={`second ${styles.note}`}>{place.value}</p>}
      <p className={`second ${styles.note}`}>
        TRACK B SPOT-CHECKS: blind checks compare your scores with the HR grader's, revealing the grader's
        only after you submit. If you and the grader disagree consistently, the conclusion is that THE RUBRIC
        MAY BE WRONG — not that the learner is.
      </p>
      <ErrorLine>{skills.error}</ErrorLine>
      {skills.value?.length === 0 && (
        <p className={`empty ${styles.none}`}>
          No skills installed yet. Ask Chief to teach an agent a capability.
        </p>
      )}
      <ul className="plain">
        {skills.value?.map(skill => (
          <SkillRow
            key={skill.id}
            skill={skill}
            agentName={nameOf(skill.agentId) ?? skill.agentId.slice(0, 8)}
            isViewed={skill.skillId === viewed}
            onView={() => setViewed(skill.skillId)}
            onUninstall={() => setLeaving(skill)}
          />
        ))}
      </ul>

      {/* Drawn outside of the drawer, since that moves everything inside it, even what is fixed to the window. */}
      {createPortal(
        <Confirmation
          open={leaving !== null}
          regId={`skillLib.uninstall.${leaving?.id}`}
          title={`Uninstall '${leaving?.slug}' from ${leaving && (nameOf(leaving.agentId) ?? leaving.agentId)}?`}
          action="Uninstall"
          onConfirm={uninstall}
          onClose={() => setLeaving(null)}
        >
          {leaving?.sourceName === GRADUATION
            ? 'Files are removed; HR has written this skill, and would have to write it anew.'
            : 'Files are removed; you can ask for the skill again while it is still where it came from.'}
        </Confirmation>,
        document.body,
      )}
    </>
  )
}
