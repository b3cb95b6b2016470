/*
 * Loads the record of a failed module and offers three ways on: train everything again, train this
 * module again, or graduate with a narrower scope. The first two need only a press, while the
 * third sends along two texts, which start out as the proposal in the record. Edits to them are
 * kept outside the component by module run, so they survive unmounting. Once a decision is
 * accepted, a line with its outcome takes the place of all the choices.
 */
import { useState } from 'react'
import type { FailureChoice, NarrowedScope } from '../../../../contract/index.ts'
import { STRANGERS } from '../../../../contract/workOf.ts'
import { ErrorLine, RegField, StateGlyph, useAction, useRequest } from '../../../shared/index.ts'
import { createValue } from '../../lib/value.ts'
import { WorkButton } from '../controls/WorkButton.tsx'
import { useNames } from '../records/useNames.ts'
import card from './Card.module.css'
import styles from './FailureChoiceCard.module.css'

/** By module run: what the user has written on cards that aren't decided yet. */
const drafts = createValue<Readonly<Record<string, NarrowedScope>>>({})

/**
 * The choices that need no further input. `control` becomes part of the button's id, `choice` is
 * what `decideFailure` receives. Graduating has its own button below, because it also sends the
 * scope.
 */
const BUTTONS: readonly (readonly [
  control: string,
  choice: FailureChoice,
  label: string,
  follows: string,
])[] = [
  [
    'retrain-whole-curriculum',
    'retrain-all',
    'RETRAIN WHOLE CURRICULUM',
    'You start its modules in Teach; those that were passed stay so',
  ],
  [
    'retrain-this-module-only',
    'retrain-module',
    'RETRAIN THIS MODULE ONLY',
    'The agent studies it again, now',
  ],
]

interface FailureChoiceCardProps {
  moduleRunId: string
  /** Set if the text around the card already says what it is about. */
  isPlain?: boolean
}

/** Shown when an agent has failed a module for good. The user chooses how it goes on. */
export function FailureChoiceCard({ moduleRunId, isPlain = false }: FailureChoiceCardProps) {
  const { education } = window.tavik
  const failed = useRequest(() => education.failurePresentation(moduleRunId), [moduleRunId])
  // Null until a decision has been accepted. After that it is the line shown in place of the
  // buttons and fields, so this card can't decide a second time.
  const [result, setResult] = useState<string | null>(null)
  const nameOf = useNames()
  // `scope` is passed only for `graduate-narrowed`. If the request fails, `result` stays null, so
  // the choices remain on screen with the error below them.
  const deciding = useAction(async (choice: FailureChoice, scope?: NarrowedScope) => {
    const { status, newModuleRunId } = await education.decideFailure(moduleRunId, choice, scope)
    // A choice that starts a new run also shows the first eight characters of its id: status
    // "retraining" and id "4f2a9c1be7" would give "retraining (new run 4f2a9c1b)".
    setResult(newModuleRunId ? `${status} (new run ${newModuleRunId.slice(0, 8)})` : status)
  })
  // The user's own text comes first, then the proposal. Nothing is stored before the first edit,
  // and this is undefined as long as neither exists.
  const draft = drafts.useValue()[moduleRunId] ?? failed.value?.scopeProposal
  // Does nothing without a draft. The first edit copies the whole proposal along with the changed
  // field, so editing "Demonstrated" alone still keeps the proposed text of "Not demonstrated".
  const write = (changed: Partial<NarrowedScope>) =>
    draft && drafts.set({ ...drafts.get(), [moduleRunId]: { ...draft, ...changed } })

  // Both are needed: a draft from an earlier visit can be there before the record is loaded again,
  // and the texts below come from the record.
  if (!failed.value || !draft) {
    return failed.error ? (
      <ErrorLine>unavailable: {failed.error}</ErrorLine>
    ) : (
      <p className="second">loading failure record…</p>
    )
  }
  const { agentId, domain, moduleTitle, failedCriterion, attemptsExhausted } = failed.value
  // Spread into each of the three decision buttons, so they share one `underWay` and a decision in
  // progress concerns them all.
  const acts = { surface: 'failureChoice', className: 'button', underWay: deciding.underWay }
  return (
    <section
      className={`decision-card ${card.card}`}
      aria-label={`Failed module: ${moduleTitle}`}
      // What is measured was written from the pages.
      data-tvk-work-of={STRANGERS}
    >
      {!isPlain && (
        <h3 className={`caption ${card.head}`}>
          <StateGlyph state="waiting" />
          Module failed — remediation exhausted
        </h3>
      )}
      <p>
        <span className="title">{moduleTitle}</span>
        <span className="second">{` · ${nameOf(agentId)} learns “${domain}”`}</span>
      </p>
      <p className="second">
        <span className={card.crimson}>FAILED CRITERION: "{failedCriterion}"</span> — {attemptsExhausted}{' '}
        remediation attempt(s) exhausted. The bar was not lowered; the choice is yours:
      </p>
      {result ? (
        <p className={`second ${card.green}`}>{result}</p>
      ) : (
        <>
          <div className={styles.choices}>
            {BUTTONS.map(([control, choice, label, follows]) => (
              <div key={choice}>
                <WorkButton
                  {...acts}
                  regId={`failureChoice.${control}.${moduleRunId}`}
                  onClick={() => deciding.run(choice)}
                >
                  {label}
                </WorkButton>
                <p className="second">{follows}</p>
              </div>
            ))}
          </div>
          <p className="second">
            <span className={card.amber}>GRADUATE WITH NARROWED SCOPE</span> — record precisely what was and
            was NOT demonstrated:
          </p>
          <RegField
            multiline
            regId={`failureChoice.demonstrated.${moduleRunId}`}
            surface="failureChoice"
            label="Demonstrated"
            className={`field ${card.green}`}
            rows={2}
            value={draft.demonstrated}
            onChange={event => write({ demonstrated: event.target.value })}
          />
          <RegField
            regId={`failureChoice.not-demonstrated.${moduleRunId}`}
            surface="failureChoice"
            label="Not demonstrated"
            className={`field ${card.crimson}`}
            placeholder="NOT demonstrated…"
            value={draft.notDemonstrated}
            onChange={event => write({ notDemonstrated: event.target.value })}
          />
          <div className={styles.last}>
            <WorkButton
              {...acts}
              regId={`failureChoice.graduate-narrowed.${moduleRunId}`}
              onClick={() => deciding.run('graduate-narrowed', draft)}
            >
              GRADUATE NARROWED
            </WorkButton>
            <p className="second">Counts as done; the limit stays on record</p>
          </div>
          <ErrorLine>{deciding.error && `REJECTED: ${deciding.error}`}</ErrorLine>
        </>
      )}
    </section>
  )
}
