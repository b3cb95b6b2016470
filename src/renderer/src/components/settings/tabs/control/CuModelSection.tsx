/*
 * Lets the user choose the model for computer use and the default number of iterations before a
 * checkpoint. The models and the current choice are requested separately, and the selection and
 * the cap appear only once at least one model is listed. Both settings are saved without a
 * separate button, and what the main side answers replaces the value on display.
 */
import { useState } from 'react'
import { ErrorLine, isDriven, RegField, useAction, useRequest } from '../../../../../shared/index.ts'
import { currentPlatform } from '../../../../lib/platform.ts'
import { RegSelect } from '../../../controls/RegSelect.tsx'
import parts from '../parts.module.css'
import { Section } from '../parts.tsx'
import styles from './Control.module.css'

/**
 * Shown until the stored cap has arrived, and saved when the entered text isn't a number.
 */
const DEFAULT_CAP = 50

export function CuModelSection() {
  const models = useRequest(() => window.tavik.computerUse.availableModels())
  const chosen = useRequest(() => window.tavik.computerUse.getModel())
  // The first `replace` shows the new choice at once, so the list doesn't jump back to the old
  // model while the request runs. The second puts the answer of `setModel` in its place.
  const choose = useAction(async (id: string) => {
    chosen.replace(id)
    chosen.replace(await window.tavik.computerUse.setModel(id))
  })
  // The message about a missing model needs a length of exactly 0. While the list is loading, its
  // length is undefined, so neither the message nor the selection is shown.
  return (
    <Section caption="COMPUTER USE MODEL">
      {models.value?.length === 0 && (
        <p className="empty">
          No computer-use-capable Anthropic model available — connect an Anthropic key in Providers.
        </p>
      )}
      {Boolean(models.value?.length) && (
        <>
          <RegSelect
            regId="settings.selected-3"
            surface="settings"
            label="Model for computer use"
            className={`field ${parts.wide}`}
            value={chosen.value ?? ''}
            onChange={event => choose.run(event.target.value)}
          >
            {models.value?.map(({ id, label }) => (
              <option key={id} value={id}>
                {label}
              </option>
            ))}
          </RegSelect>
          <p className="second">
            Used for all computer-use tasks, independent of the chat model. The task card shows the model
            actually used.
          </p>
          <Cap />
        </>
      )}
      {currentPlatform() === 'linux' && (
        <p className="second">On Linux, Kaelo can’t work on the screen: that needs macOS or Windows.</p>
      )}
      <ErrorLine>{models.error ?? chosen.error ?? choose.error}</ErrorLine>
    </Section>
  )
}

/**
 * Keeps the text being typed apart from the stored number, so that half-entered values can stand
 * in the field until they are saved.
 */
function Cap() {
  const stored = useRequest(() => window.tavik.computerUse.getCap())
  // Null means that nothing is being edited and the stored cap is shown. An empty string is a real
  // edit, so the user can clear the field without the old number coming back.
  const [typed, setTyped] = useState<string | null>(null)
  const save = useAction(async (text: string) => {
    // Reads whole numbers only: '80' gives 80, '80.5' also gives 80, and an empty field gives NaN,
    // which saves 50.
    const wanted = Number.parseInt(text, 10)
    stored.replace(await window.tavik.computerUse.setCap(Number.isNaN(wanted) ? DEFAULT_CAP : wanted))
    // Comes after the stored value is replaced, so the field goes straight from the typed text to
    // the saved number. If saving throws, this line isn't reached and the typed text stays.
    setTyped(null)
  })
  return (
    <>
      <div className={styles.cap} data-keeps-texts>
        <label htmlFor="iteration-cap">Default iteration cap</label>
        <RegField
          id="iteration-cap"
          regId="settings.cap"
          surface="settings"
          type="number"
          min={10}
          max={200}
          className="field small"
          value={typed ?? stored.value ?? DEFAULT_CAP}
          onChange={event => {
            // Noted even when the value is saved at once, so the field follows the input while the
            // request is under way.
            setTyped(event.target.value)
            // The chief enters a value without ever leaving the field, so it is saved at once.
            if (isDriven()) return save.run(event.target.value)
          }}
          onBlur={() => typed !== null && void save.run(typed)}
        />
        <span className="second">10–200. A cap is a checkpoint — CONTINUE grants more.</span>
      </div>
      <ErrorLine>{save.error ?? stored.error}</ErrorLine>
    </>
  )
}
