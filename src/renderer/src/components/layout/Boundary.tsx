import { Component, type ReactNode } from 'react'
import { ErrorLine, RegButton } from '../../../shared/index.ts'
import styles from './Boundary.module.css'

interface BoundaryProps {
  /** The name that the user knows the part by. It is shown if the part fails. */
  readonly part: string
  readonly children: ReactNode
}

/** Keeps an error in one part of the window from removing the others. */
export class Boundary extends Component<BoundaryProps, { failed: boolean }> {
  override state = { failed: false }

  static getDerivedStateFromError = () => ({ failed: true })

  override render() {
    const { part, children } = this.props
    if (!this.state.failed) return children
    return (
      <div className={styles.failed} role="alert">
        <ErrorLine quiet>
          {part} can’t be shown because of a fault in the application. Your data is safe; the log has the
          details.
        </ErrorLine>
        <RegButton
          regId={`app.show-again.${part.toLowerCase().replaceAll(' ', '-')}`}
          surface="app"
          label={`Show ${part.toLowerCase()} again`}
          className="button"
          onClick={() => this.setState({ failed: false })}
        >
          Show it again
        </RegButton>
      </div>
    )
  }
}
