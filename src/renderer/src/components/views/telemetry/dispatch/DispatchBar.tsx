import { type KeyboardEvent, type MouseEvent, useEffect, useRef, useState } from 'react'
import { ANYBODY } from '../../../../../../contract/workOf.ts'
import {
  ErrorLine,
  Icon,
  isDriven,
  logFailure,
  messageOf,
  RegButton,
  RegField,
} from '../../../../../shared/index.ts'
import { noteText } from '../../../../lib/begun.ts'
import { keepLongPasteOut, tooLongFor } from '../../../../lib/longText.ts'
import { projectNow } from '../../../../lib/player/runFlow.ts'
import { resumeBegun } from '../../../../lib/useBegun.ts'
import { wandShown } from '../../../../lib/wand.ts'
import { shortTitle } from '../../../../lib/wording.ts'
import { useRecords } from '../../../records/useRecords.ts'
import styles from './DispatchBar.module.css'
import { DispatchChoices } from './DispatchChoices.tsx'
import {
  afterSending,
  bar,
  begunChoices,
  begunRequest,
  changedByChief,
  changedByUser,
  EMPTY,
  type Order,
  shownIn,
  whileSending,
} from './order.ts'
import { allowedTo, dispatchRequest, NOTHING_WRITTEN } from './send.ts'
import { changeSending, sending, whileOnItsWay } from './sending.ts'
import { useWand } from './useWand.ts'

const USERS_OWN = {
  ok: false,
  error: 'The user has written that request. It is theirs to send; write one of your own with task.dispatch.',
} as const
const NO_FIELD = { current: null }
const REQUEST = 'app.dispatch-a-task-to-your-agents-shi'
const DISPATCH = 'app.play-click-2'

const failed = (error: unknown) => ({ ok: false, error: messageOf(error) }) as const

/** The bar in which the user gives the agents work. The chief can use it for them. */
export function DispatchBar({ onSent }: { onSent(taskId: string): void }) {
  const records = useRecords()
  const field = useRef<HTMLTextAreaElement>(null)
  const order = useOrder()
  useEffect(() => void resumeBegun(begunRequest).then(() => resumeBegun(begunChoices)), [])
  const change = (part: Partial<Order>) =>
    bar.set((isDriven() ? changedByChief : changedByUser)(bar.get(), part))

  const { texts, next, error: refusal } = sending.useValue()
  const isSending = texts.length > 0
  const handOver = async (asDraft: boolean, wanted: Order) => {
    const sent = bar.get()
    const isUsers = sent.chiefs.text === undefined
    const during = whileSending(sent)
    bar.set(during)
    // The chief gives back what the user has only begun, and this is sent.
    if (isUsers) noteText(REQUEST)
    const projectId = projectNow(isUsers, records.context.value?.projectId ?? null)
    const started = await dispatchRequest(wanted, projectId, asDraft).catch(failed)
    if ('taskId' in started && started.taskId) onSent(started.taskId)
    bar.set(afterSending(bar.get(), sent, during, started.ok))
    const { text } = bar.get().own
    if (isUsers || !sending.get().texts.includes(text)) noteText(REQUEST, text)
    return started
  }
  const isChiefs = bar.useValue().chiefs.text !== undefined
  const wand = useWand(order, isChiefs ? NO_FIELD : field, text =>
    bar.set((isChiefs ? changedByChief : changedByUser)(bar.get(), { text })),
  )
  const wandWanted = wandShown.useValue()
  const [newest, setNewest] = useState<'sending' | 'wand'>('sending')
  const [excess, setExcess] = useState<string | null>(null)
  const failure = newest === 'wand' ? wand.error : refusal
  const isMended = failure === NOTHING_WRITTEN.error && order.text.trim() !== ''
  const error = excess ?? (isMended ? null : failure)
  const begin = (what: typeof newest) => {
    setNewest(what)
    setExcess(null)
  }

  const write = (text: string) => {
    const fault = tooLongFor('a request', text)
    setExcess(fault)
    if (!fault) change({ text })
  }

  const dispatch = (asDraft = false, wanted = order) => {
    begin('sending')
    return whileOnItsWay(wanted.text, () => handOver(asDraft, wanted))
  }

  // While a request is handed over, the user can already write and send the next one, which then waits here. A model
  // may first have to find out whether a service is needed, and that takes a while.
  const dispatchNext = () => {
    const { text } = order
    const follow = () => {
      const wanted = allowedIn(shownIn(bar.get()), records)
      if (wanted.text === text) void dispatch(false, wanted)
    }
    changeSending({ next: { text, follow } })
  }

  /** Whether the chief is about to send or change what the user has written. It may only use its own text. */
  const isUsersOwn = (event: MouseEvent) => !event.nativeEvent && !isChiefs && order.text !== ''

  /**
   * Moves the focus back into the field. The button can't keep it while it is busy, and the next request is written
   * there anyway.
   */
  const returnToField = (event: MouseEvent) => {
    if (event.nativeEvent) field.current?.focus()
  }

  const handleKey = (event: KeyboardEvent) => {
    if (event.key !== 'Enter' || event.shiftKey) return
    event.preventDefault()
    if (event.repeat) return
    // As if the button had been pressed.
    if (!isSending) logFailure(DISPATCH, dispatch())
    else if (!texts.includes(order.text)) dispatchNext()
  }

  return (
    <div className={styles.bar}>
      <div
        className={`field ${styles.request}`}
        data-tvk-work-of={order.text ? order.agentId || ANYBODY : undefined}
      >
        <RegField
          multiline
          rows={1}
          ref={field}
          regId={REQUEST}
          surface="telemetry"
          dir="auto"
          placeholder="Dispatch a task to your agents"
          value={order.text}
          onChange={event => write(event.target.value)}
          onPaste={event => keepLongPasteOut(event, write)}
          onKeyDown={handleKey}
        />
        {order.outputType !== 'text' && (
          <RegButton
            regId="app.draft-prompt"
            surface="telemetry"
            label="Have the prompt drafted first"
            title="Have the prompt drafted first"
            className="icon-button"
            disabled={isSending}
            onClick={event => {
              returnToField(event)
              return dispatch(true)
            }}
          >
            <Icon name="pencil" />
          </RegButton>
        )}
        {wandWanted && (
          <RegButton
            regId="app.optimize-prompt-with-ai-magic-wand"
            surface="telemetry"
            label="Write the request out in full"
            title="Write the request out in full"
            className={`icon-button ${wand.underWay ? 'pulse' : ''}`}
            disabled={wand.underWay}
            onClick={event => {
              if (isUsersOwn(event)) return USERS_OWN
              returnToField(event)
              begin('wand')
              return wand.run()
            }}
          >
            <Icon name="wand" />
          </RegButton>
        )}
        <RegButton
          regId={DISPATCH}
          surface="telemetry"
          label="Dispatch"
          title="Dispatch"
          className={`icon-button ${isSending ? 'pulse' : ''}`}
          disabled={isSending}
          onClick={event => {
            if (isUsersOwn(event)) return USERS_OWN
            returnToField(event)
            return dispatch()
          }}
        >
          <Icon name="send" />
        </RegButton>
      </div>
      <DispatchChoices order={order} onChange={change} />
      {isSending && <OnItsWay request={texts.at(-1) ?? ''} isNextSent={next?.text === order.text} />}
      <ErrorLine>{error}</ErrorLine>
    </div>
  )
}

/** Says that a request is being handed over. It appears only after a second, since most are faster. */
function OnItsWay({ request, isNextSent }: { request: string; isNextSent: boolean }) {
  const [isSlow, setSlow] = useState(false)
  useEffect(() => {
    const timer = setTimeout(setSlow, 1000, true)
    return () => clearTimeout(timer)
  }, [])
  return (
    isSlow && (
      <p className={`second ${styles.onItsWay}`} role="status" dir="auto" data-tvk-work-of={ANYBODY}>
        “{shortTitle(request)}” is being handed over, which takes longer while the model is busy.
        {isNextSent && ' What you have written since follows it.'}
      </p>
    )
  )
}

/** The content of the bar. When another view is shown, the chief's part is removed. */
function useOrder(): Order {
  useEffect(
    () => () => {
      bar.set({ ...EMPTY, own: bar.get().own })
      changeSending({ error: null })
    },
    [],
  )
  return allowedIn(shownIn(bar.useValue()), useRecords())
}

/**
 * A request without a provider that its agent may not use. An agent or provider that no longer exists stays chosen, or it
 * would go to somebody else unasked.
 */
function allowedIn(order: Order, { agents, providers }: ReturnType<typeof useRecords>): Order {
  const agent = agents.value?.find(({ id }) => id === order.agentId)
  const provider = providers.value?.find(({ id }) => id === order.providerId)
  const isBarred = provider !== undefined && allowedTo(agent, [provider]).length === 0
  return isBarred ? { ...order, providerId: '', model: '' } : order
}
