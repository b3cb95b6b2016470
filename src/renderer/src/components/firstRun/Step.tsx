import { type KeyboardEvent, type ReactNode, useLayoutEffect, useRef } from 'react'
import { ErrorLine, RegButton, type RegButtonProps, RegClickable } from '../../../shared/index.ts'
import styles from './Step.module.css'

interface StepProps {
  title: string
  /** Stands above the title. */
  caption?: string
  /** A separate section above this one. */
  before?: ReactNode
  children?: ReactNode
  /** Why the last attempt has failed. It is shown beside the buttons, where it is always in sight. */
  error?: string | null
  /** The buttons that lead on. They stay in sight, however long the step is. */
  actions: ReactNode
  /** Another button below those. */
  after?: ReactNode
}

/**
 * The panel of one step. It takes the focus itself, or gives it to what has to be filled in: whoever hurries through
 * the last step with Enter must not get through this one unread.
 */
export function Step({ title, caption, before, children, error, actions, after }: StepProps) {
  const form = useRef<HTMLFormElement>(null)
  const entered = useRef(false)
  // Also done when the focus was lost, as it is when its button is disabled during work.
  useLayoutEffect(() => {
    if (entered.current && document.activeElement !== document.body) return
    const field = form.current?.querySelector<HTMLInputElement>('[data-first-focus]')
    const first = field && (entered.current || !field.value) ? field : form.current
    entered.current = true
    first?.focus({ preventScroll: true })
  })

  return (
    <form
      ref={form}
      className={styles.panel}
      aria-label={title}
      tabIndex={-1}
      onKeyDown={goToNextField}
      onSubmit={event => event.preventDefault()}
    >
      <div className={styles.body}>
        {before}
        <header>
          {caption && <p className="caption">{caption}</p>}
          <h1 className={styles.title}>{title}</h1>
        </header>
        {children}
      </div>
      <ErrorLine className={styles.error}>{error}</ErrorLine>
      <footer className={styles.actions}>{actions}</footer>
      {after && <div className={styles.after}>{after}</div>}
    </form>
  )
}

/** Enter goes on through the fields that are still empty before it goes on to the next step. */
function goToNextField(event: KeyboardEvent<HTMLFormElement>) {
  if (event.key !== 'Enter' || !(event.target instanceof HTMLInputElement)) return
  const fields = [...event.currentTarget.querySelectorAll<HTMLInputElement>('input.field:enabled')]
  const here = fields.indexOf(event.target)
  const next = here < 0 ? undefined : fields.slice(here + 1).find(field => !field.value)
  if (!next) return
  event.preventDefault()
  next.focus()
}

export const Text = ({ children }: { children: ReactNode }) => <p className={styles.text}>{children}</p>

/** Controls under their caption. */
export function Group({ caption, children }: { caption: string; children: ReactNode }) {
  return (
    // biome-ignore lint/a11y/useSemanticElements: a field set can't be laid out as a grid
    <div role="group" aria-label={caption} className={styles.group}>
      <span className="caption">{caption}</span>
      {children}
    </div>
  )
}

interface ChoicesProps<Id extends string> {
  /** The beginning of the buttons' ids. The choice's own id follows. */
  regId: string
  surface: string
  choices: readonly { readonly id: Id; readonly label: string; readonly description?: string }[]
  columns: 2 | 3
  value: string
  onChange(id: Id): void
}

export function StepChoices<Id extends string>({
  regId,
  surface,
  choices,
  columns,
  ...chosen
}: ChoicesProps<Id>) {
  return (
    <div
      className={styles.choices}
      data-columns={columns}
      style={{ gridTemplateColumns: `repeat(${columns}, 1fr)` }}
    >
      {choices.map(({ id, label, description }) => (
        <RegButton
          key={id}
          regId={`${regId}.${id}`}
          surface={surface}
          aria-pressed={id === chosen.value}
          className={styles.choice}
          onClick={() => chosen.onChange(id)}
        >
          <span className={styles.choiceLabel}>{label}</span>
          {description && <span>{description}</span>}
        </RegButton>
      ))}
    </div>
  )
}

type NextProps = RegButtonProps & {
  children: string
  /** Whether the button is green. */
  good?: boolean
}

/** The button that leads on. Enter in a field presses it, too. */
export function Next({ good, children, onClick, ...props }: NextProps) {
  const [text, arrow] = children.split('→')
  return (
    <RegButton
      surface="onboarding"
      type="submit"
      label={children}
      className={`button primary ${good ? styles.good : ''}`}
      onClick={event => {
        // The step may be gone before the browser submits its form.
        event.preventDefault?.()
        return onClick?.(event)
      }}
      {...props}
    >
      <span className="cut">{text}</span>
      {arrow !== undefined && <span className={styles.arrow}>→</span>}
    </RegButton>
  )
}

/** A button below the panel with which the user skips the step. */
export function Skip({ regId, onClick, children }: { regId: string; onClick(): void; children: string }) {
  return (
    <RegClickable
      as="button"
      regId={regId}
      surface="onboarding"
      label={children}
      className={styles.skip}
      onClick={onClick}
    >
      {children}
    </RegClickable>
  )
}
