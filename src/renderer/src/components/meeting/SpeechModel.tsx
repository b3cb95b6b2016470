/*
 * Tracks the speech model from two sources and draws what the user can do about it. The hook joins
 * the status that the main process answers on request with the progress in the shared
 * modelProgress value, and its result is passed to both components. One offers the download and
 * shows how far it is, the other offers removal after a confirmation. Stopping a download and
 * removing the model run the same action.
 */
import { useEffect, useState } from 'react'
import { createPortal } from 'react-dom'
import { howToBuild } from '../../../../contract/companions.ts'
import { fmtBytes } from '../../../../contract/workspace.ts'
import { ErrorLine, RegButton, useAction, useRequest } from '../../../shared/index.ts'
import { Confirmation } from '../layers/Confirmation.tsx'
import styles from './MeetingStart.module.css'
import { modelProgress } from './meeting.ts'

/** The model that turns speech into text on this computer. Its state is read again when a download ends. */
export function useSpeechModel() {
  const { value: status, error, again } = useRequest(() => window.tavik.meeting.modelStatus())
  const progress = modelProgress.useValue()
  const isOver = progress?.done
  // A finished report stays in modelProgress until a removal or the next download, so this also
  // runs when a component mounts after the end.
  useEffect(() => {
    if (isOver) void again()
  }, [isOver, again])
  const removal = useAction(async () => {
    // If this rejects, the steps below are skipped, and the progress stays as it was.
    await window.tavik.meeting.modelDelete()
    // The download has ended because the user has removed it, so that isn't reported.
    modelProgress.set(null)
    await again()
  })
  // Running progress goes first; without it, the download named in the status counts. Of several
  // errors, that of the removal wins, then that of reading the status, then that of the download.
  return {
    status,
    download: progress && !progress.done ? progress : status?.download,
    removal,
    error: removal.error ?? error ?? (isOver ? progress.error : null),
  }
}

type ModelProps = ReturnType<typeof useSpeechModel>

const MISSING = `The program that turns speech into text is missing. ${howToBuild('whisper-cli')}`

function fetchModel(): void {
  // Shows the bar before the first report arrives, and clears a finished report with its error.
  // That also makes isOver false, so the next end is noticed.
  modelProgress.set({ receivedBytes: 0, totalBytes: null })
  void window.tavik.meeting.modelDownload()
}

/** Says what is missing before a meeting can be recorded. */
export function ModelMissing({ status, download, removal, error }: ModelProps) {
  if (!status || status.ready) return <ErrorLine>{error}</ErrorLine>
  if (!status.binary) return <ErrorLine quiet>{MISSING}</ErrorLine>
  // While the total is null, the status gives the size: 0 bytes received are then shown against
  // sizeBytes.
  const size = download?.totalBytes ?? status.sizeBytes
  return (
    <div className={styles.missing}>
      <p>Speech becomes text on this computer. That takes a model.</p>
      {download ? (
        <div className={styles.download}>
          <progress max={size} value={download.receivedBytes} aria-label="Download of the speech model" />
          <span className="value">
            {fmtBytes(download.receivedBytes)} of {fmtBytes(size)}
          </span>
          <RegButton
            regId="chief.meeting-model-stop"
            surface="chief"
            className="button small bare"
            disabled={removal.underWay}
            onClick={() => removal.run()}
          >
            Stop
          </RegButton>
        </div>
      ) : (
        <RegButton
          regId="chief.meeting-model-download"
          surface="chief"
          className="button primary"
          onClick={fetchModel}
        >
          {`Download it · ${fmtBytes(size)}`}
        </RegButton>
      )}
      <ErrorLine>{error}</ErrorLine>
    </div>
  )
}

export function ModelThere({ status, removal }: ModelProps) {
  const [isAsked, setAsked] = useState(false)
  // Asks for the model, not for ready, so removal doesn't depend on the program being there.
  if (!status?.model) return null
  const size = fmtBytes(status.sizeBytes)
  return (
    <p className={`value ${styles.model}`}>
      Speech model on this computer · {size}
      <RegButton
        regId="chief.meeting-model-remove"
        surface="chief"
        className="button small bare"
        onClick={() => setAsked(true)}
      >
        Remove
      </RegButton>
      {createPortal(
        <Confirmation
          open={isAsked}
          regId="chief.meeting-model-remove"
          title="Remove the speech model?"
          action="Remove"
          onConfirm={() => removal.run()}
          onClose={() => setAsked(false)}
        >
          No meeting can be recorded without it. <strong>Downloading it again takes {size}.</strong>
        </Confirmation>,
        document.body,
      )}
    </p>
  )
}
