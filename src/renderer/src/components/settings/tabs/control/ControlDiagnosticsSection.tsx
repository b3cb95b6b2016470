/*
 * Shows the state of permissions, displays and running applications, and runs measurements on
 * demand whose raw results go into one log. The three lists are requested by the component itself
 * and can be asked for again with REFRESH, while each measurement starts from a button.
 * Measurements pass through `measure`, which blocks the other measuring buttons, waits for the
 * answer and writes either the result or the error as a log line. Failed list requests end up in
 * the same log, so it is the one place where errors appear.
 */
import { type ReactNode, useEffect, useState } from 'react'
import { messageOf, RegButton, useRequest } from '../../../../../shared/index.ts'
import { isMac, isWindows, notApplicableOnWindowsCopy } from '../../../../lib/platform.ts'
import { RegSelect } from '../../../controls/RegSelect.tsx'
import parts from '../parts.module.css'
import { Section } from '../parts.tsx'
import styles from './Control.module.css'

/**
 * The log keeps this many lines; when a 51st arrives, the oldest one is dropped.
 */
const MOST_LINES = 50
/** How long a measurement waits, so that the user can go to another application or let go of the mouse. */
const SECONDS = 3

/**
 * Resolves after one second and never rejects, so a countdown built on it runs to its end.
 */
const pause = () => new Promise(resolve => setTimeout(resolve, 1000))

/** Tests how well this computer lets other applications be used. */
export function ControlDiagnosticsSection() {
  const { control } = window.tavik
  // Newest line first, which is the order in which it is printed.
  const [log, setLog] = useState<readonly string[]>([])
  // Builds on the last log rather than the one of this render. A measurement holds on to the
  // `note` of the render in which it began, and lines written while it waited would otherwise be
  // lost.
  const note = (text: string) =>
    setLog(last => [`[${new Date().toISOString()}] ${text}`, ...last].slice(0, MOST_LINES))

  const permissions = useRequest(() => control.diagPermissions())
  const displays = useRequest(() => control.diagDisplays())
  // Elsewhere there is nothing to list, which the page says above.
  const targets = useRequest(async () => (isMac() || isWindows() ? control.diagTargets() : []))
  // Each request has its own call, so a failure of one is logged under its own name and doesn't
  // hide the others.
  useNotedFailure('permissions', permissions.error, note)
  useNotedFailure('displays', displays.error, note)
  useNotedFailure('targets', targets.error, note)

  // The `appId` of the chosen application. The empty string is the "pick a running app" entry and
  // keeps CHECK MODAL disabled.
  const [target, setTarget] = useState('')
  // One flag for all measurements, so that two of them don't run at once and disturb each other's
  // focus or pointer.
  const [busy, setBusy] = useState(false)
  // Seconds left before a delayed measurement, or 0 when none is counting down. Both delayed
  // measurements set it, but only the READ STATE button shows it.
  const [countdown, setCountdown] = useState(0)

  // Runs one measurement from start to finish. `ask` may do more than one request: the delays and
  // the extra log line of the pointer test are part of it, so the buttons stay disabled during the
  // wait too.
  async function measure(label: string, ask: () => Promise<unknown>): Promise<void> {
    setBusy(true)
    try {
      // The answer is awaited before the line is made, so its timestamp is that of the result and
      // not of the click. Any shape of answer is written as JSON, which is why `ask` may return
      // `unknown`.
      note(`${label}: ${JSON.stringify(await ask())}`)
    } catch (error) {
      // A failure ends here as a log line instead of being thrown on, so the callers need no error
      // handling and the line below is still reached.
      note(`${label} ERROR: ${messageOf(error)}`)
    }
    setBusy(false)
  }
  // Puts a countdown before the request, inside the function given to `measure`. With `SECONDS` at
  // 3, the button shows 3, 2 and 1 for a second each, then the count returns to 0 and the request
  // is sent.
  const measureLater = (label: string, ask: () => Promise<unknown>) =>
    measure(label, async () => {
      for (let left = SECONDS; left > 0; left--) {
        setCountdown(left)
        await pause()
      }
      // Reset before asking, so the button no longer announces a wait while the answer is pending.
      setCountdown(0)
      return ask()
    })
  // Writes two lines: a warning at once, and the results after the wait. The warning has to come
  // first, since a hand on the mouse during the test would change the position that is read back.
  const testPointer = () =>
    measure('INPUT DISPATCH', async () => {
      note(`INPUT DISPATCH: hands off the mouse for ${SECONDS} seconds…`)
      // Waits as long as the warning says, without setting `countdown`, because this button shows
      // RUNNING… instead.
      for (let left = SECONDS; left > 0; left--) await pause()
      // Only the `results` part of the answer goes into the log.
      return (await control.diagInputDispatch()).results
    })
  // Gives the buttons of this section their common look. They are disabled while something is
  // measured unless the caller says otherwise: REFRESH passes false and stays usable, and CHECK
  // MODAL also needs a chosen application.
  const button = (regId: string, text: string, onClick: () => unknown, disabled = busy) => (
    <RegButton
      regId={regId}
      surface="settings"
      className="button small"
      disabled={disabled}
      onClick={onClick}
    >
      {text}
    </RegButton>
  )

  // Until a request has answered, its permission shows '…' and has no colour, so that an unknown
  // state isn't taken for a refused one.
  return (
    <Section caption="DIAGNOSTICS">
      <Block caption="PERMISSIONS">
        {isWindows() ? (
          <p className="second">
            {notApplicableOnWindowsCopy('Accessibility / Screen Recording permission checking')}
          </p>
        ) : (
          <>
            <p className={`value ${styles.facts}`}>
              <span>
                accessibility:{' '}
                <b
                  className={permissions.value && (permissions.value.accessibility ? parts.good : parts.bad)}
                >
                  {String(permissions.value?.accessibility ?? '…')}
                </b>
              </span>
              <span>
                screenRecording:{' '}
                <b
                  className={
                    permissions.value &&
                    (permissions.value.screenRecording === 'granted' ? parts.good : parts.warning)
                  }
                >
                  {permissions.value?.screenRecording ?? '…'}
                </b>
              </span>
            </p>
            {isMac() && (
              <p className="second">
                Grant in System Settings → Privacy & Security → Accessibility / Screen Recording, then fully
                relaunch.
              </p>
            )}
          </>
        )}
      </Block>
      <Block caption="DISPLAY TOPOLOGY">
        {isWindows() ? (
          <p className="second">{notApplicableOnWindowsCopy('display enumeration')}</p>
        ) : (
          displays.value?.map(({ id, bounds: { x, y, width, height }, scaleFactor, primary }) => (
            <p key={id} className="value">
              id={id} origin=({x},{y}) size={width}×{height} scale={scaleFactor}
              {primary && ' PRIMARY'}
            </p>
          ))
        )}
      </Block>
      <Block caption="TARGET PICKER (running apps — live discovery)">
        <div className={styles.picker}>
          <RegSelect
            regId="settings.selected-target"
            surface="settings"
            label="Running application"
            className="field small"
            value={target}
            onChange={event => setTarget(event.target.value)}
          >
            <option value="">— pick a running app —</option>
            {targets.value?.map(({ appId, name }) => (
              <option key={appId} value={appId}>
                {name} ({appId})
              </option>
            ))}
          </RegSelect>
          {button(
            'settings.refresh',
            'REFRESH',
            () => Promise.all([permissions.again(), displays.again(), targets.again()]),
            false,
          )}
        </div>
        <div className={parts.line}>
          {button(
            'settings.run-delayed-read-state',
            countdown > 0 ? `MEASURING IN ${countdown}…` : 'READ STATE',
            () => measureLater('READ STATE', () => control.diagReadState()),
          )}
          {button('settings.read-focused-value', 'READ FOCUSED VALUE', () =>
            measureLater('READ FOCUSED VALUE', () => control.diagFocusedValue()),
          )}
          {button(
            'settings.check-modal',
            'CHECK MODAL',
            () => measure('CHECK MODAL', () => control.diagModal(target)),
            busy || !target,
          )}
        </div>
        <p className="second">
          READ STATE / READ FOCUSED VALUE wait 3 seconds after the click — use that window to focus your
          target app (and, for the value check, click into a text field and type something first). CHECK MODAL
          is process-scoped: trigger any dialog/sheet in the target yourself, then press it.
        </p>
      </Block>
      <Block caption="INPUT DISPATCH TEST">
        {button('settings.busy', busy ? 'RUNNING…' : 'INPUT DISPATCH TEST', testPointer)}
        <p className="second">
          Moves the cursor to the center of each display (no clicks, no keys), reads back the actual position,
          and restores your cursor. requested==observed (≤2px) on every display means native dispatch places
          correctly, including displays left of the primary.
        </p>
      </Block>
      <Block caption="RESULTS (raw, newest first)">
        {log.length === 0 ? (
          <p className="empty">(no measurements yet)</p>
        ) : (
          <pre className={`${parts.text} ${styles.log}`}>{log.join('\n')}</pre>
        )}
      </Block>
    </Section>
  )
}

/**
 * A captioned part of the section, with its heading one level below so that the measurements stay
 * grouped.
 */
function Block({ caption, children }: { caption: string; children: ReactNode }) {
  return (
    <div className={styles.block}>
      <h4 className="caption">{caption}</h4>
      {children}
    </div>
  )
}

/** Writes a failed request into the log, beside the measurements. */
function useNotedFailure(what: string, error: string | null, note: (text: string) => void): void {
  // biome-ignore lint/correctness/useExhaustiveDependencies: one line for each failure
  useEffect(() => {
    // Runs when the error text changes and not on every render. This matters because `note` itself
    // causes a render: without the dependency list, one failure would fill the log with copies of
    // itself.
    if (error) note(`${what} ERROR: ${error}`)
  }, [error])
}
