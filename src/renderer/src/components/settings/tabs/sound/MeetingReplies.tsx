/*
 * Reads the stored meeting settings and shows as a switch whether `replyMode` is 'speak'.
 */
import { ErrorLine, useRequest, WAKE_PHRASE } from '../../../../../shared/index.ts'
import { SwitchRow } from '../SwitchRow.tsx'

/** Whether Kaelo may speak in meetings. This counts in every voice mode but “off”. */
export function MeetingReplies() {
  const { meeting } = window.tavik
  const stored = useRequest(() => meeting.getConfig())
  // Without a value there is no switch, so it can't show a state that was never read. If the first
  // reading fails, the error stands in its place.
  if (!stored.value) return <ErrorLine>{stored.error}</ErrorLine>
  return (
    <SwitchRow
      regId="settings.meeting-reply-mode"
      title="Meeting invocation replies"
      isOn={stored.value.replyMode === 'speak'}
      store={async isOn => stored.replace(await meeting.setConfig({ replyMode: isOn ? 'speak' : 'text' }))}
    >
      When invoked mid-meeting (‘{WAKE_PHRASE}’), Kaelo speaks its answer aloud. Off = silent text advice in
      the chat panel only. While the voice is off, it is always text.
    </SwitchRow>
  )
}
