/*
 * Lists searches for material first and then the subjects, of which at most one is open.
 * `useTeaching` delivers subjects and work together, and each row gets the work that
 * `workForSubject` picks for it. `lookOf` turns status and work into the row's glyph, word and
 * line, while `Detail` picks the content of an open row by status alone. A proposed subject
 * doesn't open here, since pressing it leads to the approvals. The list starts with one piece and
 * grows on demand, or at once if a control in it is wanted.
 */
import { useEffect, useState } from 'react'
import type { Agent, EducationOverview, EducationWork } from '../../../../../contract/index.ts'
import {
  ErrorLine,
  getControl,
  isOpenAfterPress,
  onControlWanted,
  RegButton,
  StateGlyph,
  type WorkState,
} from '../../../../shared/index.ts'
import { when } from '../../../lib/wording.ts'
import { Facts } from '../../controls/Facts.tsx'
import { HrOffer } from '../../onboardingDialogs/HrOffer.tsx'
import { useNames } from '../../records/useNames.ts'
import { useRecords } from '../../records/useRecords.ts'
import { CurriculumGateCard } from '../../teaching/CurriculumGateCard.tsx'
import { Older } from '../Older.tsx'
import rows from '../rows.module.css'
import { ViewHead } from '../ViewHead.tsx'
import { CurriculumDetail } from './CurriculumDetail.tsx'
import { GraduatedDetail } from './GraduatedDetail.tsx'
import { SourceForm } from './SourceForm.tsx'
import { Sourcing } from './Sourcing.tsx'
import { workForSubject } from './standing.ts'
import styles from './TeachView.module.css'
import { useTeaching } from './useTeaching.ts'

/** The subject that was worked on last. Those of agents who are gone are left out, since they can't go on. */
const lastWorkedOn = (curricula: readonly EducationOverview[], agents: readonly Agent[]) =>
  curricula
    .filter(({ status, agent_id }) => status === 'ratified' && agents.some(({ id }) => id === agent_id))
    .toSorted((a, b) => (b.worked_at ?? '').localeCompare(a.worked_at ?? ''))[0]

/**
 * How many subjects are drawn at first, and how many are added at a time. This is a little more than a window shows.
 */
const PIECE = 16

/** Shows what agents are learning, how far they are, and what comes next. */
export function TeachView() {
  const { value, error, again } = useTeaching()
  // Both lists are empty until the first read has answered, so the hint that nobody learns
  // anything also checks `value`.
  const { curricula = [], work = [] } = value ?? {}
  const nameOf = useNames()
  // Undefined means not decided yet, null means that none is open. Closing a row sets null,
  // because undefined would make the check below open a subject again. That check sets state
  // during rendering, which ends after one extra pass since the value is no longer undefined.
  const [open, setOpen] = useState<string | null>()
  const { agents } = useRecords()
  // The subject that was worked on last is open at first. It stays open when it has ended. Decisions about it are made
  // in the approvals.
  if (value && agents.value && open === undefined) setOpen(lastWorkedOn(curricula, agents.value)?.id ?? null)
  const [limit, setLimit] = useState(PIECE)

  // Shows a subject that the chief is looking for. It may be too far down in the list, or so new that the list doesn't
  // have it yet.
  useEffect(
    () =>
      onControlWanted(id => {
        // The handler hears of every wanted control, so those that aren't rows of this list are
        // left alone.
        if (!id.startsWith('teach.curriculum.')) return
        // With no limit the slice takes the whole list, and the control for older subjects is no
        // longer drawn. Reading again then brings in a subject that is too new to be listed.
        setLimit(Number.POSITIVE_INFINITY)
        void again()
      }),
    [again],
  )

  // These have entries of their own above the subjects. Other work shows up only in the row of its
  // subject.
  const sourcing = work.filter(({ kind }) => kind === 'sourcing')
  return (
    <>
      <ViewHead title="Teach" />
      <SourceForm />
      <HrOffer surface="teach" className={styles.hr}>
        Whoever learns is asked and graded by the HR agent. There is none yet.
      </HrOffer>
      <ErrorLine className={rows.error}>{error}</ErrorLine>
      {value && curricula.length + sourcing.length === 0 && (
        <p className={`empty ${rows.empty}`}>
          Nobody learns anything yet. Name an agent and a subject: HR finds public study material, and you
          choose the way to learn it.
        </p>
      )}
      <ul className={`plain ${rows.list} ${styles.list}`} aria-label="Curricula">
        {sourcing.map(each => (
          <Sourcing key={`${each.agentId} ${each.domain}`} work={each} learner={nameOf(each.agentId)} />
        ))}
        {curricula.slice(0, limit).map(curriculum => (
          <Entry
            key={curriculum.id}
            curriculum={curriculum}
            learner={nameOf(curriculum.agent_id)}
            work={workForSubject(curriculum.id, work)}
            isOpen={curriculum.id === open}
            onOpen={isOpen => setOpen(isOpen ? curriculum.id : null)}
          />
        ))}
        {curricula.length > limit && (
          <Older
            key={limit}
            regId="teach.older"
            surface="teach"
            near={200}
            onMore={() => setLimit(limit + PIECE)}
          >
            Older curricula
          </Older>
        )}
      </ul>
    </>
  )
}

interface EntryProps {
  curriculum: EducationOverview
  learner: string
  /**
   * Undefined if no work is listed for the subject. Work whose `error` is null is under way,
   * otherwise it has failed.
   */
  work: EducationWork | undefined
  isOpen: boolean
  /**
   * Gets the state that the row is to have. The view keeps a single id, so opening one row closes
   * the one that was open.
   */
  onOpen(isOpen: boolean): void
}

/**
 * One row of the list. While the subject is proposed, the row has no `aria-expanded` and no
 * detail, even if its id is the open one, and a press invokes the approvals control instead. If
 * that control can't be found, the press does nothing.
 */
function Entry({ curriculum, learner, work, isOpen, onOpen }: EntryProps) {
  const { id, domain, status } = curriculum
  const isWaiting = status === 'proposed'
  const [glyph, word, line] = lookOf(curriculum, work)
  return (
    <li className={LAMPS[glyph]}>
      <RegButton
        regId={`teach.curriculum.${id}`}
        surface="teach"
        className={rows.row}
        data-glyph
        aria-expanded={isWaiting ? undefined : isOpen}
        title={isWaiting ? 'Choose a way to learn it in Approvals' : undefined}
        onClick={event =>
          isWaiting
            ? getControl('app.play-click-3.approvals')?.invoke()
            : onOpen(isOpenAfterPress(isOpen, event))
        }
      >
        <StateGlyph state={glyph} />
        <span className={`title ${rows.name}`} dir="auto" data-tvk-work-of={curriculum.agent_id}>
          {domain}
        </span>
        <span className={`caption ${styles.word}`} data-state={glyph}>
          {word}
        </span>
        <span className={rows.line}>
          <Facts of={[learner, line]} />
        </span>
      </RegButton>
      {isOpen && !isWaiting && (
        <div data-tvk-work-of={curriculum.agent_id}>
          <Detail curriculum={curriculum} learner={learner} work={work} />
        </div>
      )}
    </li>
  )
}

/**
 * Chooses the content of an open row. Proposed subjects don't get here, since `Entry` draws no
 * detail for them.
 */
function Detail({ curriculum, learner, work }: Pick<EntryProps, 'curriculum' | 'learner' | 'work'>) {
  const { id, status } = curriculum
  if (status === 'ratified') return <CurriculumDetail curriculumId={id} learner={learner} work={work} />
  // Takes in every status that begins with this word. What is left, such as a rejected subject,
  // gets the plain gate card below.
  if (status.startsWith('graduated')) {
    return <GraduatedDetail curriculumId={id} learner={learner} work={work} />
  }
  return (
    <div className={styles.detail}>
      <CurriculumGateCard curriculumId={id} isPlain />
    </div>
  )
}

/**
 * States without an entry give no class, so rows that are done, queued, failed or cancelled have
 * no lamp.
 */
const LAMPS: Partial<Record<WorkState, string>> = { waiting: 'lamp waiting', running: 'lamp' }

/**
 * Indexed by the number of paths: 0 gives the first text and 1 the second. From 2 on there is no
 * entry, and `lookOf` falls back to the text about two paths.
 */
const WAITING = ['none of its pages could be read', 'one path to agree to']

/**
 * Gives the glyph, the word beside the title and the line below it. The checks run from the most
 * telling to the least, so their order matters: the status comes first, then for a ratified
 * subject its work, and then where it stands.
 */
function lookOf(
  { status, paths, chosen_path: path, terminal, modules, graduated_at: since, at }: EducationOverview,
  work: EducationWork | undefined,
): readonly [glyph: WorkState, word: string, line: string] {
  if (status === 'proposed') return ['waiting', 'Waiting', WAITING[paths] ?? 'two paths to choose from']
  if (status === 'rejected') return ['cancelled', 'Rejected', 'its material is kept']
  if (status === 'ratified') {
    // With 2 terminal modules out of 5 this reads “2 of 5”. While the subject is running or queued
    // it is the word itself, otherwise it joins the path in the line.
    const come = `${terminal} of ${modules}`
    const line = `${path} · ${come}`
    // Work under way outranks `at`. The comparison is strict, so a subject without work, where
    // this is undefined, doesn't count as running.
    if (work?.error === null) return ['running', come, path ?? '']
    if (at === 'approval') return ['waiting', 'Waiting', line]
    if (at === 'study') return ['running', come, path ?? '']
    if (at === 'choice') return ['failed', 'Failed', line]
    // Any work that is left here has failed, since work without an error was handled above.
    // Without work the subject just waits for its next module.
    return work ? ['failed', 'Broke off', line] : ['queued', come, path ?? '']
  }
  // Reached by every other status. Without a time the line is just “graduated”.
  return ['done', 'Done', `graduated${since ? ` ${when(since)}` : ''}`]
}
