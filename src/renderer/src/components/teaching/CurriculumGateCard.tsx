/*
 * Loads a curriculum and its cost estimate, shows the paths side by side and lets the user ratify
 * one of them or reject them all. Typed thresholds and the rejection reason live in a value
 * outside the component, by curriculum id, so they survive unmounting. Both decisions go through
 * one action, which puts the returned curriculum in place of the loaded one. The new status then
 * turns the same card into a record: fields are disabled, and the buttons for deciding disappear.
 */
import { useEffect, useState } from 'react'
import type { CostEstimate, Curriculum, CurriculumGap } from '../../../../contract/index.ts'
import {
  ErrorLine,
  getControl,
  Icon,
  RegButton,
  RegField,
  StateGlyph,
  useAction,
  useRequest,
} from '../../../shared/index.ts'
import { createValue } from '../../lib/value.ts'
import { grouped } from '../../lib/wording.ts'
import { passFocus } from '../controls/passFocus.ts'
import { WorkButton } from '../controls/WorkButton.tsx'
import { useRecords } from '../records/useRecords.ts'
import card from './Card.module.css'
import styles from './CurriculumGateCard.module.css'
import { PathColumn } from './PathColumn.tsx'
import { pathsOf } from './paths.ts'

interface Draft {
  /** The keys have the form "<path label>/<module title>". */
  readonly thresholds: Readonly<Record<string, string>>
  /**
   * Kept as typed. It is trimmed only when the rejection is sent, and a blank one is sent as
   * undefined.
   */
  readonly reason: string
}

/**
 * Stands for a card on which nothing has been typed, and is also written back once a decision has
 * been taken.
 */
const EMPTY: Draft = { thresholds: {}, reason: '' }

/** By curriculum: what the user has typed on cards that aren't decided yet. */
const drafts = createValue<Readonly<Record<string, Draft>>>({})

interface CurriculumGateCardProps {
  curriculumId: string
  /**
   * Called after a ratification or a rejection has succeeded, with the status that came back. It
   * isn't called for a curriculum that was already decided when the card loaded it.
   */
  onDecided?: (status: Curriculum['status']) => void
  /** Set if the text around the card already says what it is about. */
  isPlain?: boolean
}

/** Shows the ways in which an agent could learn a subject. None of them begins before the user has chosen one. */
export function CurriculumGateCard({ curriculumId, onDecided, isPlain = false }: CurriculumGateCardProps) {
  const loaded = useRequest(async () => {
    const found = await window.tavik.education.get(curriculumId)
    // Without this error, a missing curriculum would leave the card at "loading curriculum…",
    // since that is shown while there is neither a value nor an error.
    if (!found) throw new Error('This curriculum no longer exists.')
    return found
  }, [curriculumId])
  // A request of its own, so the card doesn't wait for the estimate. The cost lines are left out
  // until there is a value.
  const estimate = useRequest(() => window.tavik.education.recomputeEstimate(curriculumId), [curriculumId])
  const agents = useRecords().agents.value ?? []
  const draft = drafts.useValue()[curriculumId] ?? EMPTY
  // Merges one level deep: `thresholds` has to be passed as a whole, with the other entries
  // copied, or they would be lost. The reason and the drafts of other curricula stay as they are.
  const write = (changed: Partial<Draft>) =>
    drafts.set({ ...drafts.get(), [curriculumId]: { ...draft, ...changed } })

  const [isDecided, setDecided] = useState(false)
  // The order matters. If `decide` fails, nothing below it runs, so the curriculum stays open and
  // the draft is kept for another try. Only a decision that was accepted replaces the record,
  // empties the draft and tells the parent.
  const deciding = useAction(async (decide: () => Promise<Curriculum>) => {
    const decided = await decide()
    loaded.replace(decided)
    drafts.set({ ...drafts.get(), [curriculumId]: EMPTY })
    setDecided(true)
    onDecided?.(decided.status)
  })
  // Waits for the render that follows the decision, because the "Open Teach" button exists only
  // once the status is `ratified`. A curriculum that was decided earlier leaves `isDecided` false,
  // so merely showing it doesn't move the focus.
  useEffect(() => {
    if (isDecided) passFocus(`curriculumGate.open-teach.${curriculumId}`, null)
  }, [isDecided, curriculumId])

  const curriculum = loaded.value
  if (!curriculum) {
    return loaded.error ? (
      <ErrorLine>{loaded.error}</ErrorLine>
    ) : (
      <p className="second">loading curriculum…</p>
    )
  }
  const { domain, status, chosen_path: chosen } = curriculum
  // Only a proposed curriculum can be decided. The threshold fields, the ratify buttons and the
  // rejection all depend on this.
  const isOpen = status === 'proposed'
  // Undefined while the agents are loading or if the agent isn't among them. The texts below then
  // do without the name or say "the agent".
  const learner = agents.find(({ id }) => id === curriculum.agent_id)?.name
  return (
    <section
      className={`decision-card ${card.card}`}
      data-wide={!isPlain || undefined}
      data-state={!isPlain && isOpen ? 'waiting' : undefined}
      aria-label={`Curriculum: ${domain}`}
    >
      {!isPlain && (
        <h3 className={`caption ${card.head}`}>
          {isOpen && <StateGlyph state="waiting" />}
          Track B curriculum — ratification gate
        </h3>
      )}
      <div className={styles.subject}>
        <p>
          <span className="title">{domain}</span>
          {learner && <span className="second"> for {learner}</span>}
        </p>
        <p className={`caption ${styles.status}`} data-status={status}>
          Status: {status}
          {chosen && ` · Path: ${chosen}`}
        </p>
      </div>
      {estimate.value && <Estimate of={estimate.value} />}
      <Gaps json={curriculum.gaps_json} />
      {isOpen && curriculum.modules.length === 0 && (
        <ErrorLine quiet>
          None of the proposed pages could be read, so there is nothing to learn. Reject this, then search
          again in Teach.
        </ErrorLine>
      )}
      {isOpen && curriculum.modules.length > 0 && (
        <p className="second">
          A module is passed with 80 % in both scenarios that decide. Its field only says how often
          {learner ? ` ${learner}` : ' the agent'} may practise.
        </p>
      )}
      <div className={styles.paths}>
        {pathsOf(curriculum).map(path => (
          <PathColumn
            key={path.label}
            curriculumId={curriculumId}
            path={path}
            thresholds={draft.thresholds}
            isOpen={isOpen}
            isChosen={path.label === chosen}
            underWay={deciding.underWay}
            onThreshold={(key, text) => write({ thresholds: { ...draft.thresholds, [key]: text } })}
            onRatify={() =>
              deciding.run(() => window.tavik.education.ratify(curriculumId, path.label, draft.thresholds))
            }
          />
        ))}
      </div>
      {/* Stands in the place of the button that was pressed. */}
      {status === 'ratified' && (
        <p className={`second ${styles.onwards}`}>
          You start its modules in Teach.
          <RegButton
            regId={`curriculumGate.open-teach.${curriculumId}`}
            surface="curriculumGate"
            className="button small"
            onClick={() => getControl('app.play-click-3.teach')?.invoke()}
          >
            Open Teach
          </RegButton>
        </p>
      )}
      {isOpen && (
        <div className={styles.reject}>
          <RegField
            regId={`curriculumGate.rejection-reason-optional.${curriculumId}`}
            surface="curriculumGate"
            label="Rejection reason"
            className="field small"
            placeholder="rejection reason (optional)"
            value={draft.reason}
            onChange={event => write({ reason: event.target.value })}
          />
          <WorkButton
            regId={`curriculumGate.reject.${curriculumId}`}
            surface="curriculumGate"
            className="button"
            underWay={deciding.underWay}
            onClick={() =>
              deciding.run(() =>
                window.tavik.education.reject(curriculumId, draft.reason.trim() || undefined),
              )
            }
          >
            REJECT
          </WorkButton>
        </div>
      )}
      <ErrorLine>{deciding.error}</ErrorLine>
    </section>
  )
}

/**
 * Only null counts as unknown: a count of 0 is passed to `grouped` like any other number. The
 * total uses "?" for unknown, the other figures a dash.
 */
const figure = (count: number | null, unknown = '—') => (count === null ? unknown : grouped(count))

/** What each way costs, in one line. It can be opened to show how that was estimated. */
function Estimate({ of }: { of: CostEstimate }) {
  const [isOpen, setOpen] = useState(false)
  const { missingComponents: missing } = of
  // Pairs of path label and figures, used twice: for the cost lines, and for the token ranges once
  // the details are open. A path without a range gets no line there.
  const ways = Object.entries(of.paths)
  return (
    <div className={`second ${styles.estimate}`}>
      <div>
        {ways.map(([label, way]) => (
          <p key={label}>
            EST. COST {label}: {figure(way.estimatedTotalTokens, '?')} tokens ≈ $
            {way.estimatedTotalUSD?.toFixed(2) ?? '?'} · practice {figure(way.estimatedPracticeTokens)} tok /{' '}
            {figure(way.estimatedPracticeIterations)} iters · text {figure(way.estimatedTextTokens)} tok
          </p>
        ))}
      </div>
      <RegButton
        regId="curriculumGate.estimate"
        surface="curriculumGate"
        label={isOpen ? 'Hide where the estimate comes from' : 'Show where the estimate comes from'}
        className="icon-button"
        aria-expanded={isOpen}
        onClick={() => setOpen(!isOpen)}
      >
        <Icon name={isOpen ? 'up' : 'down'} size={16} />
      </RegButton>
      {isOpen && (
        <div className={styles.basis}>
          {missing.length > 0 && <p className={card.amber}>MISSING: {missing.join('; ')}</p>}
          {ways.map(
            ([label, { textTokensRange: range }]) =>
              range && (
                <p key={label}>
                  TEXT COMPONENT RANGE {label}: {grouped(range.low)}–{grouped(range.high)} tokens (mid{' '}
                  {grouped(range.mid)})
                </p>
              ),
          )}
          {of.textComponentBasis && <p>BASIS: {of.textComponentBasis}</p>}
          <p>{of.method}</p>
        </div>
      )}
    </div>
  )
}

/**
 * Two shapes of gap are told apart by whether the key `kind` is present; its value isn't looked
 * at. A gap with path "path-b" and module "Market stalls" has no such key and becomes `module
 * dropped: path-b/"Market stalls"`.
 */
const named = (gap: CurriculumGap) =>
  'kind' in gap
    ? `RECOMMENDED HUMAN STUDY: ${gap.title} (${gap.url}) — not ingested`
    : `module dropped: ${gap.path}/"${gap.module}"`

/** Lists what is missing in the curriculum. */
function Gaps({ json }: { json: string }) {
  // Has to be a JSON array, with "[]" for no gaps. Text that isn't valid JSON throws while the
  // card renders.
  const gaps: CurriculumGap[] = JSON.parse(json)
  if (gaps.length === 0) return null
  return (
    <p className="second">
      <span className={card.amber}>GAPS (declared, not hidden): </span>
      {gaps.map(named).join(' · ')}
    </p>
  )
}
