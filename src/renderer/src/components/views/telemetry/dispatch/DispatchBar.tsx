import { type KeyboardEvent, useRef, useState } from 'react'
import { Icon } from '../../../../../shared/icons.tsx'
import { RegButton, RegField, useAction } from '../../../../../shared/index.ts'
import { useRecords } from '../../../layout/records.ts'
import { Choices } from './Choices.tsx'
import styles from './DispatchBar.module.css'
import { NO_ORDER, type Order } from './order.ts'
import { send } from './send.ts'
import { useWand, useWandWanted } from './useWand.ts'

/** Where the user, or the chief for them, gives the agents something to do. */
export function DispatchBar({ onSent }: { onSent(taskId: string): void }) {
  const projectId = useRecords().context.value?.projectId ?? null
  const field = useRef<HTMLTextAreaElement>(null)
  const [order, setOrder] = useState(NO_ORDER)
  const change = (part: Partial<Order>) => setOrder(last => ({ ...last, ...part }))

  const sending = useAction(async (asDraft: boolean) => {
    const started = await send(order, projectId, asDraft)
    if ('taskId' in started && started.taskId) onSent(started.taskId)
    // The next request chooses anew; what has been written in the meantime stays.
    if (started.ok) setOrder(last => (last === order ? NO_ORDER : last))
    return started
  })
  const wand = useWand(order, field, text => change({ text }))
  const wandWanted = useWandWanted()
  const [newest, setNewest] = useState<'sending' | 'wand'>('sending')
  const { error } = newest === 'wand' ? wand : sending

  const dispatch = (asDraft = false) => {
    setNewest('sending')
    return sending.run(asDraft)
  }

  const handleKey = (event: KeyboardEvent) => {
    if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return
    event.preventDefault()
    if (!event.repeat && !sending.underWay) void dispatch()
  }

  return (
    <div className={styles.bar}>
      <div className={`field ${styles.request}`}>
        <RegField
          multiline
          rows={1}
          ref={field}
          regId="app.dispatch-a-task-to-your-agents-shi"
          surface="telemetry"
          dir="auto"
          placeholder="Dispatch a task to your agents"
          value={order.text}
          onChange={event => change({ text: event.target.value })}
          onKeyDown={handleKey}
        />
        {order.outputType !== 'text' && (
          <RegButton
            regId="app.draft-prompt"
            surface="telemetry"
            label="Have the prompt drafted first"
            title="Have the prompt drafted first"
            className="icon-button"
            disabled={sending.underWay}
            onClick={() => dispatch(true)}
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
            onClick={() => {
              setNewest('wand')
              return wand.run()
            }}
          >
            <Icon name="wand" />
          </RegButton>
        )}
        <RegButton
          regId="app.play-click-2"
          surface="telemetry"
          label="Dispatch"
          title="Dispatch"
          className="icon-button"
          disabled={sending.underWay}
          onClick={() => dispatch()}
        >
          <Icon name="send" />
        </RegButton>
      </div>
      <Choices order={order} onChange={change} />
      {error && (
        <p className="error-line" role="alert">
          <Icon name="warning" size={16} />
          {error}
        </p>
      )}
    </div>
  )
}
