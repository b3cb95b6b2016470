import { ErrorLine } from '../../../../../shared/ErrorLine.tsx'
import { useAction, useRequest, WAKE_PHRASE } from '../../../../../shared/index.ts'
import { SwitchRow } from './SwitchRow.tsx'

/** Whether Kaelo may speak in meetings. This counts in every voice mode. */
export function MeetingReplies() {
  const { meeting } = window.tavik
  const stored = useRequest(() => meeting.getConfig())
  const isSpoken = stored.value?.replyMode === 'speak'
  const flip = useAction(async () =>
    stored.replace(await meeting.setConfig({ replyMode: isSpoken ? 'text' : 'speak' })),
  )
  return (
    <>
      {stored.value && (
        <SwitchRow
          regId="settings.meeting-reply-mode"
          title="Meeting invocation replies"
          isOn={isSpoken}
          onFlip={flip.run}
        >
          When invoked mid-meeting (‘{WAKE_PHRASE}’), Kaelo speaks its answer aloud. Off = silent text advice
          in the chat panel only.
        </SwitchRow>
      )}
      <ErrorLine>{flip.error ?? stored.error}</ErrorLine>
    </>
  )
}
