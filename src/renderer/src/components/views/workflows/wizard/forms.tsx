/*
 * Holds the wizard's two input forms and the frame that its stages share. One form takes the
 * description, the other the answers to questions that came up. Both read and write the words
 * object passed in and keep no state of their own, so what is typed survives a change of stage.
 * Starting the generation and cancelling are left to the parent's callbacks.
 */
import type { ReactNode } from 'react'
import { Icon } from '../../../../../shared/icons.tsx'
import { RegField } from '../../../../../shared/index.ts'
import { writeOn } from '../../../../lib/keyboard.ts'
import { Btn } from '../form/Btn.tsx'
import type { useWords } from './useWords.ts'
import styles from './Wizard.module.css'

interface FormProps {
  text: ReturnType<typeof useWords>
  /**
   * The result matters only to the description form, which hands it on to its button; the
   * questions form ignores it.
   */
  onGenerate(): unknown
  onCancel(): void
}

/** A step of the wizard, with its buttons at the foot. */
export const Pane = ({ children, buttons }: { children: ReactNode; buttons: ReactNode }) => (
  <>
    <div className={styles.body}>{children}</div>
    <footer className={styles.foot}>{buttons}</footer>
  </>
)

export function DescriptionForm({ text, isChange, onGenerate, onCancel }: FormProps & { isChange: boolean }) {
  const { words, hasEarlier, describe, takeEarlier } = text
  // Answers are stored under the text of their question, so the keys double as the list of
  // questions. That keeps earlier answers editable beside the description.
  const answered = Object.keys(words.answers)
  return (
    <Pane
      buttons={
        <>
          {hasEarlier && (
            <Btn
              regId="workflows.earlier-description"
              variant="ghost"
              className={styles.left}
              onClick={takeEarlier}
            >
              Earlier description
            </Btn>
          )}
          <Btn regId="workflows.cancel-3" variant="ghost" onClick={onCancel}>
            Cancel
          </Btn>
          <Btn
            regId="workflows.generate"
            disabled={!words.description.trim()}
            onClick={() => {
              // Repeats the condition that disables the button, so the handler by itself never
              // starts a generation from blank text: "  " trims to nothing and gives the error
              // instead.
              if (!words.description.trim()) return { ok: false, error: 'Describe the workflow first.' }
              return onGenerate()
            }}
          >
            Generate <Icon name="wand" size={16} />
          </Btn>
        </>
      }
    >
      <p>Describe the automation you want to build in plain language.</p>
      <RegField
        regId="workflows.gen-description"
        surface="workflows"
        label="Description"
        multiline
        ref={writeOn}
        rows={7}
        className="field"
        data-first-focus
        placeholder={
          isChange
            ? "Describe what you'd like to change or improve…"
            : 'e.g. Every morning, check my inbox for emails from clients, summarize the ones needing replies, and draft a reply for each one'
        }
        value={words.description}
        onChange={event => describe(event.target.value)}
      />
      {answered.length > 0 && <h3 className="caption">Your answers so far</h3>}
      <Answers questions={answered} text={text} />
    </Pane>
  )
}

export function QuestionsForm({
  text,
  questions,
  onGenerate,
  onCancel,
}: FormProps & { questions: readonly string[] }) {
  // A real form lets Enter in a field continue as well. The Continue button submits and has no
  // click handler, so onGenerate runs once for each submit.
  return (
    <form
      className={styles.form}
      onSubmit={event => {
        // Without this, the browser would carry out the submit itself and reload the page.
        event.preventDefault()
        onGenerate()
      }}
    >
      <Pane
        buttons={
          <>
            <Btn regId="workflows.cancel-4" variant="ghost" onClick={onCancel}>
              Cancel
            </Btn>
            <Btn regId="workflows.continue" type="submit">
              Continue →
            </Btn>
          </>
        }
      >
        <p>A few quick questions before generating:</p>
        <Answers questions={questions} text={text} takesFocus />
      </Pane>
    </form>
  )
}

/**
 * Question texts must differ from one another: each serves as the React key and as the name under
 * which its answer is kept, so two equal ones would share an answer.
 */
interface AnswersProps extends Pick<FormProps, 'text'> {
  questions: readonly string[]
  /**
   * Puts the focus in the first field only. The description form leaves it off, as its own text
   * field is meant to have the first focus.
   */
  takesFocus?: boolean
}

/**
 * A question not answered yet shows an empty string, which keeps the field controlled from the
 * start. The ids count from 1.
 */
const Answers = ({ questions, text, takesFocus = false }: AnswersProps) =>
  questions.map((question, index) => (
    // biome-ignore lint/a11y/noLabelWithoutControl: the field inside is one
    <label key={question} className={styles.question}>
      {question}
      <RegField
        regId={`workflows.toggle-gen-answers.${index + 1}`}
        surface="workflows"
        label={question}
        className="field"
        autoFocus={takesFocus && index === 0}
        value={text.words.answers[question] ?? ''}
        onChange={event => text.answer(question, event.target.value)}
      />
    </label>
  ))
