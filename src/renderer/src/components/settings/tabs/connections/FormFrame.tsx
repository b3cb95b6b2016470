/*
 * Gives the forms for a new connection a common frame: the platform's description on top, the
 * form's own fields as children, then the error and two buttons. The form that uses it owns the
 * save action and its state; the frame only runs it and shows its progress and its error. Pressing
 * Enter in a field works through the submit button, whose click handler starts the saving.
 */
import { type ReactNode, useRef } from 'react'
import type { PlatformCatalogEntry, PlatformCredential } from '../../../../../../contract/index.ts'
import { STRANGERS } from '../../../../../../contract/workOf.ts'
import { type Action, ErrorLine, RegButton } from '../../../../../shared/index.ts'
import { WorkButton } from '../../../controls/WorkButton.tsx'
import { useLostFocus } from '../../useLostFocus.ts'
import styles from './Dialogs.module.css'

/** The properties of all forms for a new connection. */
export interface NewConnectionProps {
  entry: PlatformCatalogEntry
  /**
   * Takes the new connection itself, since the caller may have to ask for its credentials next.
   */
  onAdded(connection: PlatformCredential): void
  onBack(): void
}

interface FormFrameProps {
  entry: PlatformCatalogEntry
  title: string
  /**
   * Takes no arguments, so the form has to gather its values itself before it does the work.
   */
  save: Action<[], unknown>
  saveLabel: string
  /**
   * Disables the save button while something needed is missing. That stops Enter as well, since
   * browsers don't submit a form through a disabled submit button. Left out, it counts as
   * complete.
   */
  isIncomplete?: boolean
  /** The button that leads away from the form. */
  back: { readonly label: string; readonly onClick: () => unknown }
  children: ReactNode
}

/** The frame around a form for a new connection: its heading, its fields and its buttons. */
export function FormFrame({
  entry: { icon, name, description, isSuite, hasMCP, suiteApps },
  title,
  save,
  saveLabel,
  isIncomplete,
  back,
  children,
}: FormFrameProps) {
  // Shared by the form element and useLostFocus, which gets the whole form rather than one of its
  // buttons.
  const form = useRef<HTMLFormElement>(null)
  useLostFocus(form)
  // The default submission is prevented because it would load a new page. The saving hangs on the
  // button's click, which a browser also triggers for Enter.
  return (
    <form ref={form} className={styles.dialog} onSubmit={event => event.preventDefault()}>
      <header className={styles.head}>
        <h2 className={`cut ${styles.title}`}>Configure {title}</h2>
      </header>
      <div className={styles.body}>
        <div className={styles.subject}>
          <span aria-hidden="true">{icon}</span>
          <span className={styles.text}>
            <span className={styles.name}>
              <span className="title cut">{name}</span>
              {isSuite && <span className="badge">Suite</span>}
              {hasMCP && <span className="badge">MCP</span>}
            </span>
            <span className="second">{description}</span>
          </span>
        </div>
        {suiteApps && (
          <div>
            <p className="second">One authorization covers all of these:</p>
            <Chips names={suiteApps} />
          </div>
        )}
        {children}
      </div>
      <ErrorLine className={styles.failure} data-tvk-work-of={STRANGERS}>
        {save.error}
      </ErrorLine>
      <footer className={styles.foot}>
        <RegButton regId="settings.ctrl-2" surface="settings" className="button" onClick={back.onClick}>
          {back.label}
        </RegButton>
        <WorkButton
          regId="settings.save"
          surface="settings"
          type="submit"
          className="button primary"
          disabled={isIncomplete}
          underWay={save.underWay}
          onClick={save.run}
        >
          {saveLabel}
        </WorkButton>
      </footer>
    </form>
  )
}

/**
 * The names serve as React keys, so a list must not contain the same name twice.
 */
export const Chips = ({ names }: { names: readonly string[] }) => (
  <div className={styles.chips}>
    {names.map(name => (
      <span key={name} className="badge">
        {name}
      </span>
    ))}
  </div>
)
