import { Icon } from '../../../shared/icons.tsx'

/** What went wrong and what to do, under its cause; nothing for null. */
export function ErrorLine({ children }: { children: string | null | undefined }) {
  if (!children) return null
  return (
    <p className="error-line" role="alert">
      <Icon name="warning" size={16} />
      {children}
    </p>
  )
}
