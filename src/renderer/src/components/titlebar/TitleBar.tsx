import {
  BrandMark,
  formatVersionLabel,
  Icon,
  RegButton,
  toggleMaximized,
  WindowControls,
} from '../../../shared/index.ts'
import { C } from '../../palette.ts'
import { Slot } from '../slots.tsx'
import { UpdateAvailablePill } from '../update/UpdateAvailablePill.tsx'
import { useUpdateNews } from '../update/UpdateNews.tsx'
import styles from './TitleBar.module.css'
import { UserMenu } from './UserMenu.tsx'

declare const __APP_VERSION__: string

/** The title bar. Its parts lie directly in it, so that the space between them can be dragged and double-clicked. */
export function TitleBar({ onOpenSettings }: { onOpenSettings(): void }) {
  const { platform } = window.tavik

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: as on the system's own title bars
    <header className={styles.bar} data-platform={platform} onDoubleClick={toggleMaximized}>
      <span className={styles.brand}>
        <BrandMark compact />
      </span>
      <Slot name="switcher" />
      <span className={styles.space} />
      <Slot name="figures" />
      <span className={`value ${styles.version}`}>{formatVersionLabel(__APP_VERSION__)}</span>
      <UpdateAvailablePill color={C.cyan} />
      <RestartOffer />
      <UserMenu onOpenSettings={onOpenSettings} />
      <WindowControls platform={platform} textColor={C.textD} />
    </header>
  )
}

/** Offers to install an update that has been downloaded. It stays here until the user does. */
function RestartOffer() {
  const { ready: version } = useUpdateNews()
  if (version === null) return null
  return (
    <RegButton
      regId="app.update-restart"
      surface="app"
      label={`Restart and install ${version}`}
      className="button small"
      title={`DuvevOV ${version} is downloaded. It installs when DuvevOV restarts.`}
      onClick={() => window.tavik.update.restartNow()}
    >
      <Icon name="restart" size={12} />
      Restart for {version}
    </RegButton>
  )
}
