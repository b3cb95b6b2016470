/*
 * Shows a pill while a version is on offer, with a popover that starts the download. The offer
 * comes from the shared news, while the popover and the download keep their own state in the
 * mounted pill. That state ends when the news withdraws the offer, which it does once the update
 * is ready.
 */
import { type ReactNode, useRef, useState } from 'react'
import type { UpdateAvailableInfo } from '../../../../contract/index.ts'
import { ErrorLine, RegButton, useAction } from '../../../shared/index.ts'
import { useLayer } from '../layers/useLayer.ts'
import styles from './UpdateAvailablePill.module.css'
import { useUpdateNews } from './UpdateNews.tsx'

/** Offers a newer version until that has been downloaded and is ready. */
export function UpdateAvailablePill({ color }: { color: string }) {
  const { offered } = useUpdateNews()
  // Without an offer this gives null and the inner component unmounts. A newer offer only changes
  // its props, so an open popover stays open.
  return offered && <OfferedUpdate {...offered} color={color} />
}

function OfferedUpdate({ version, sizeLabel, color }: UpdateAvailableInfo & { color: string }) {
  const [open, setOpen] = useState(false)
  const [downloaded, setDownloaded] = useState(false)

  const download = useAction(async () => {
    const answer = await window.tavik.update.download()
    // Returned, not thrown: the action takes the message from this object and shows it in the
    // popover. An empty message is replaced as well as a missing one.
    if (!answer.ok) return { ok: false, error: answer.error || 'Download failed' }
    // Set only after success, so a failed download leaves the button enabled for another try.
    setDownloaded(true)
    return answer
  })
  // After the download it can take a while until the update is ready. Until then, this still counts as running.
  const running = download.underWay || downloaded

  return (
    <div className={styles.notice}>
      <RegButton
        regId="app.update-available"
        surface="app"
        className={styles.pill}
        style={{ color }}
        title={`DuvevOV ${version} is available (${sizeLabel})`}
        aria-expanded={open}
        onClick={() => setOpen(!open)}
      >
        ↑ {version} AVAILABLE
      </RegButton>
      {open && (
        <Popover onClose={() => setOpen(false)}>
          <h2 className="title">Update available</h2>
          <p className={styles.text}>
            DuvevOV {version} — {sizeLabel}. Nothing downloads until you choose to.
          </p>
          <ErrorLine>{download.error}</ErrorLine>
          <div className={styles.buttons}>
            <RegButton
              regId="app.update-download"
              surface="app"
              className="button primary"
              disabled={running}
              onClick={() => download.run()}
            >
              {running ? 'Downloading…' : 'Download'}
            </RegButton>
            <RegButton
              regId="app.update-dismiss"
              surface="app"
              className="button"
              onClick={() => setOpen(false)}
            >
              Not now
            </RegButton>
          </div>
        </Popover>
      )}
    </div>
  )
}

function Popover({ onClose, children }: { onClose(): void; children: ReactNode }) {
  const popover = useRef<HTMLDivElement>(null)
  // The popover is mounted only while it is open, so its layer lasts just as long.
  useLayer(popover, { onClose, holdsFocus: false })
  return (
    <div ref={popover} className={styles.popover} tabIndex={-1}>
      {children}
    </div>
  )
}
