import { Icon, RegButton } from '../../../shared/index.ts'
import { useUpdateNews } from '../update/UpdateNews.tsx'

/** Offers to install an update that has been downloaded. It stays here until the user does. */
export function RestartOffer() {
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
