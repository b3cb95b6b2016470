import { Icon } from '../../../shared/icons.tsx'
import rows from './rows.module.css'

/** Why the view's last request failed, under its head; nothing while nothing has. */
export function ErrorLine({ children }: { children: string | null }) {
  if (!children) return null
  return (
    <p className={`error-line ${rows.error}`} role="alert">
      <Icon name="warning" size={16} />
      {children}
    </p>
  )
}
