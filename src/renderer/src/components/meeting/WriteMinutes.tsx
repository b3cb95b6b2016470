import type { OkResult } from '../../../../contract/index.ts'
import { ErrorLine, RegButton, useAction, useRequest } from '../../../shared/index.ts'
import { withFailureExplained } from './explained.ts'
import styles from './WriteMinutes.module.css'

interface WriteMinutesProps {
  meetingId: string
  surface: 'chief' | 'settings'
  className: string
  /** Set if the minutes are being written already, even if somebody else has asked for them. */
  isUnderWay?: boolean
  /** Why there are no minutes, if that is to be shown here. */
  known?: string | undefined
  onEnd(): unknown
}

/**
 * A button that has minutes written for a meeting without them. It says which provider reads the meeting, since that
 * may be another one than at its beginning.
 */
export function WriteMinutes({
  meetingId,
  surface,
  className,
  isUnderWay = false,
  known,
  onEnd,
}: WriteMinutesProps) {
  const writer = useRequest(() => window.tavik.meeting.minutesWriter())
  const reader = writer.value?.isLocal === false ? writer.value.name : null
  const write = useAction(async (): Promise<OkResult> => {
    const now = await window.tavik.meeting.minutesWriter()
    if (now?.isLocal === false && now.name !== reader) {
      writer.replace(now)
      return { ok: false, error: `Press again if ${now.name} may have the text.` }
    }
    const answer = await withFailureExplained(window.tavik.meeting.writeMinutes(meetingId, reader !== null))
    await onEnd()
    return answer
  })
  const isBusy = isUnderWay || write.underWay
  return (
    <>
      <RegButton
        regId={`${surface}.meeting-write.${meetingId}`}
        surface={surface}
        className={className}
        disabled={isBusy || writer.underWay}
        onClick={() => write.run()}
      >
        {isBusy ? 'Under way …' : 'Write the minutes'}
      </RegButton>
      <div className={styles.below}>
        {reader && <p className="second">{`For the minutes, ${reader} gets the text.`}</p>}
        <ErrorLine>{write.error === known ? null : write.error}</ErrorLine>
      </div>
    </>
  )
}
