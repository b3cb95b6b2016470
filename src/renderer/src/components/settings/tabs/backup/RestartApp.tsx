import { ErrorLine, useAction } from '../../../../../shared/index.ts'
import { CardButton, CardButtons } from './Card.tsx'

/** A button that restarts the application. Only then is the workspace opened. */
export function RestartApp({ regId }: { regId: string }) {
  const restart = useAction(() => window.tavik.app.restart())
  return (
    <>
      <ErrorLine>{restart.error}</ErrorLine>
      <CardButtons>
        <CardButton
          regId={regId}
          className="primary"
          disabled={restart.underWay}
          onClick={() => restart.run()}
        >
          RESTART APP
        </CardButton>
      </CardButtons>
    </>
  )
}
