/*
 * Shows the skills found for one query, lets the user choose the agent they go to, and installs
 * them singly or together. The user's choice or `data.agentName` yields `target`, whose id goes to
 * useInstalls; the stateOf, errorOf and install that come back serve the heading, the button for
 * all and each Candidate. Another target therefore means other install states throughout the card.
 * Where the triage route is not track-a, TrackB offers the same target a curriculum instead.
 */
import { useState } from 'react'
import type { SkillAcquisitionResult } from '../../../../../contract/index.ts'
import { STRANGERS } from '../../../../../contract/workOf.ts'
import { StateGlyph } from '../../../../shared/icons.tsx'
import { RegButton, useRequest } from '../../../../shared/index.ts'
import { HudSelect } from '../../controls/HudSelect.tsx'
import { roster } from '../../records/roster.ts'
import { useRecords } from '../../records/useRecords.ts'
import { FailureChoiceCard } from '../../teaching/FailureChoiceCard.tsx'
import { mayDiffer } from './Audits.tsx'
import { Candidate } from './Candidate.tsx'
import styles from './SkillAcquisitionCard.module.css'
import { TrackB } from './TrackB.tsx'
import { useInstalls } from './useInstalls.ts'

export interface SkillAcquisitionCardProps {
  data: Pick<SkillAcquisitionResult, 'query' | 'agentName' | 'candidates' | 'triage'> &
    Partial<Pick<SkillAcquisitionResult, 'proposedCurricula' | 'failedModuleRuns'>>
  /**
   * Ends the reg ids of the chooser and of INSTALL ALL, and so keeps them apart from those of
   * another set's card.
   */
  setId: string
  /** When the skills were found. What an agent was given before that doesn't count as installed from this card. */
  since: string
  /** Whether something around the card already names it and says that it waits. */
  isPlain?: boolean
}

/** The failed modules that still wait for the user, who may have decided on some elsewhere. */
function FailedModules({ runs }: { runs: SkillAcquisitionResult['failedModuleRuns'] }) {
  // Until the list has come it counts as empty, so no card flashes up for a run that turns out to
  // be decided.
  const { value: waiting = [] } = useRequest(() => window.tavik.approvals.list(true))
  return runs
    .filter(run => waiting.some(({ entity_id }) => entity_id === run.id))
    .map(({ id }) => <FailureChoiceCard key={id} moduleRunId={id} />)
}

/** The skills that were found for a wish of the user, who reads them and installs those that they want. */
export function SkillAcquisitionCard({ data, setId, since, isPlain = false }: SkillAcquisitionCardProps) {
  const { query, candidates, triage } = data
  // An agent's id, or null while the user has not chosen. Once set, it outranks `data.agentName`.
  const [chosen, setChosen] = useState<string | null>(null)
  // All agents but the chief, whose own turns follow no skills.
  const { hired, system } = roster(useRecords().agents.value ?? [])
  // Hired agents come first, so where no name is given a system agent is the default only if
  // nobody is hired.
  const agents = [...hired, ...system]
  // Nobody takes the place of an agent who is gone or has another name by now.
  const wanted = data.agentName?.toLowerCase()
  // A choice is matched by id, otherwise the name without regard to case; with neither, the first
  // agent fits. Given Ada and Nora, `nora` finds Nora, null finds Ada, and `Nora Vale` finds
  // nobody, which leaves `target` undefined and disables the install buttons.
  const target = agents.find(({ id, name }) =>
    chosen ? id === chosen : !wanted || name.toLowerCase() === wanted,
  )
  // Without a target the id is empty: useInstalls then asks for no skills, and its install returns
  // at once.
  const { stateOf, errorOf, install } = useInstalls(target?.id ?? '', since)
  // Failed and running installs still count as waiting; an empty list does not, and INSTALL ALL is
  // disabled for it since `every` holds for no candidates. That button hands over all candidates
  // at once and relies on install to skip those that are installed or under way, so after a
  // partial failure it retries just what is left.
  const isWaiting = !isPlain && candidates.some(candidate => stateOf(candidate) !== 'installed')

  return (
    <section
      className="decision-card"
      data-tvk-work-of={STRANGERS}
      data-wide={!isPlain || undefined}
      data-unread={!isPlain || undefined}
      data-state={isWaiting ? 'waiting' : undefined}
      aria-label={`Skill acquisition: ${query}`}
    >
      {!isPlain && (
        <h3 className={`caption ${styles.head}`}>
          {isWaiting && <StateGlyph state="waiting" />}
          Skill acquisition · "{query}"
        </h3>
      )}
      <div className={styles.target}>
        <span className="second">install to:</span>
        <HudSelect
          regId={`skillAcq.agent-id.${setId}`}
          surface="skillAcq"
          label="Install to"
          value={target?.id ?? ''}
          options={agents.map(({ id, name }) => ({ value: id, label: name || id.slice(0, 8) }))}
          placeholder={agents.length > 0 ? 'Choose an agent' : 'No agent yet'}
          onChange={setChosen}
        />
        <RegButton
          regId={`skillAcq.install-all.${setId}`}
          surface="skillAcq"
          className={`button ${isWaiting ? 'primary' : ''}`}
          disabled={!target || candidates.every(candidate => stateOf(candidate) === 'installed')}
          onClick={() => Promise.all(candidates.map(install))}
        >
          {`INSTALL ALL (${candidates.length})`}
        </RegButton>
      </div>
      <p className={`second ${styles.triage}`}>
        <span className="caption" data-route={triage.route}>
          Triage: {triage.route}
        </span>{' '}
        — {triage.reason}
      </p>
      {triage.problem ? (
        <p className={`second ${styles.missing}`}>{triage.problem}</p>
      ) : (
        candidates.length === 0 && <p className="second">No catalog skill covers this.</p>
      )}
      {triage.route !== 'track-a' && (
        <TrackB setId={setId} query={query} learner={target} proposed={data.proposedCurricula ?? []} />
      )}
      {data.failedModuleRuns && data.failedModuleRuns.length > 0 && (
        <FailedModules runs={data.failedModuleRuns} />
      )}
      {candidates.length > 0 && (
        <>
          <ul className={styles.candidates}>
            {candidates.map(candidate => (
              <Candidate
                key={`${candidate.sourceName} ${candidate.id}`}
                candidate={candidate}
                state={stateOf(candidate)}
                error={errorOf(candidate)}
                disabled={!target}
                onInstall={() => install(candidate)}
              />
            ))}
          </ul>
          <p className={`second ${styles.caveat}`}>
            audits are a signal, not a guarantee
            {candidates.some(each => mayDiffer(each.catalogHashComparison)) &&
              ' · audited snapshot may differ from installed commit'}
          </p>
        </>
      )}
    </section>
  )
}
