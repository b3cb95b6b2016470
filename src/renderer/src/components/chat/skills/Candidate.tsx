/*
 * Renders one found skill as a list item, with its facts, instruction summary, audits, an install
 * button and a button that opens the full text. The parent owns the install state and passes it in
 * as `state` and `error`, so the only state held here is whether the content is open. Content is
 * mounted only while it is open, so nothing is requested for a closed one. It asks with the same
 * sourceName, id and pinnedCommit that useInstalls hands to install, so what is read and what is
 * installed are addressed alike.
 */
import { useState } from 'react'
import type { AcquisitionCandidate } from '../../../../../contract/index.ts'
import { ErrorLine, RegButton, useRequest } from '../../../../shared/index.ts'
import { counted } from '../../../lib/wording.ts'
import { Facts } from '../../controls/Facts.tsx'
import { WorkButton } from '../../controls/WorkButton.tsx'
import { Audits } from './Audits.tsx'
import styles from './SkillAcquisitionCard.module.css'
import { SkillText } from './SkillText.tsx'
import type { InstallState } from './useInstalls.ts'

/**
 * `failed` does not disable the button, so a press on it runs the same onInstall again.
 */
const LABELS: Readonly<Record<InstallState, string>> = {
  new: 'APPROVE INSTALL',
  installing: 'INSTALLING…',
  installed: '✓ INSTALLED',
  failed: 'FAILED — RETRY',
}

/** So many files are named beside the one that is shown. */
const MOST_NAMED = 8

interface CandidateProps {
  candidate: AcquisitionCandidate
  state: InstallState
  /**
   * Null while an attempt is under way, undefined where there is none, a message after a failure.
   */
  error: string | null | undefined
  /** There is nobody to install it for. */
  disabled: boolean
  onInstall(): unknown
}

/** One skill that was found: what it instructs, who has reviewed it, and all of it on demand. */
export function Candidate({ candidate, state, error, disabled, onInstall }: CandidateProps) {
  // `installs` is compared with null and not tested for truth, so that 0 still goes to `counted`.
  // The commit is cut to 10 characters for display only; Content passes on the whole of it.
  const { id, name, source, installs, pinnedCommit, duplicate, instructionSummary, enables } = candidate
  const [isOpen, setOpen] = useState(false)
  return (
    <li className={styles.candidate}>
      <h4 className={`title ${styles.name}`}>
        {name}
        {duplicate && <span className={`badge ${styles.duplicate}`}>Duplicate</span>}
      </h4>
      <p className="value">
        <Facts
          of={[
            source,
            installs === null ? null : counted(installs, 'install'),
            pinnedCommit && `@${pinnedCommit.slice(0, 10)}`,
          ]}
        />
      </p>
      <p className={styles.instructs}>
        <span className="caption">Instructs: </span>
        {instructionSummary}
      </p>
      <p className="second">{enables}</p>
      {candidate.missing && <p className={`second ${styles.missing}`}>{candidate.missing}</p>}
      <Audits of={candidate.audits} none="No audits on record" />
      <div className={styles.acts}>
        <WorkButton
          regId={`skillAcq.ctrl-2.${id}`}
          surface="skillAcq"
          className="button"
          data-state={state}
          underWay={state === 'installing'}
          disabled={disabled || state === 'installed'}
          onClick={onInstall}
        >
          {LABELS[state]}
        </WorkButton>
        <RegButton
          regId={`skillAcq.ctrl-3.${id}`}
          surface="skillAcq"
          className="button bare"
          aria-expanded={isOpen}
          onClick={() => setOpen(!isOpen)}
        >
          {isOpen ? 'HIDE CONTENT' : `VIEW FULL CONTENT (${counted(candidate.fileCount, 'file')})`}
        </RegButton>
      </div>
      <ErrorLine>{error}</ErrorLine>
      {isOpen && <Content candidate={candidate} />}
    </li>
  )
}

/** The text as it would be installed, with whatever a formatted one would hide. */
function Content({ candidate: { sourceName, id, pinnedCommit } }: Pick<CandidateProps, 'candidate'>) {
  const skill = useRequest(async () => {
    const { detail } = await window.tavik.skillsLib.detail(sourceName, id, pinnedCommit ?? undefined)
    // Undefined if there is no such file, and possibly not a string if there is one; in both cases
    // the placeholder takes its place.
    const contents = detail.files.find(({ path }) => path === 'SKILL.md')?.contents
    return {
      text: typeof contents === 'string' ? contents : '(no SKILL.md)',
      others: detail.files.map(({ path }) => path).filter(path => path !== 'SKILL.md'),
    }
  })
  // Until the answer is there, `text` is undefined, which makes SkillText show its loading text,
  // and `others` is empty, so no files are listed. With 11 other files, 8 are named and the rest
  // is counted as 3 more.
  const { text, others = [] } = skill.value ?? {}
  return (
    <>
      <SkillText text={text} error={skill.error && `Failed to load: ${skill.error}`} height={220} />
      {others.length > 0 && (
        <p className="second">
          Installed with it: {others.slice(0, MOST_NAMED).join(', ')}
          {others.length > MOST_NAMED && ` and ${counted(others.length - MOST_NAMED, 'more file')}`}
        </p>
      )}
    </>
  )
}
