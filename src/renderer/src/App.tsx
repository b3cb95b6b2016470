import { useCallback, useEffect, useState } from 'react'
import { begunChat } from './components/chat/talk/conversations.ts'
import { ProviderConsent } from './components/consent/ProviderConsent.tsx'
import { GateStrip } from './components/gates/GateStrip.tsx'
import { gates } from './components/gates/gates.ts'
import { Layout } from './components/layout/Layout.tsx'
import { RestartDue } from './components/restart/RestartDue.tsx'
import { OperatorName } from './components/signIn/operatorName.ts'
import { UpdateNews } from './components/update/UpdateNews.tsx'
import { installPlayerHost } from './lib/player/host.ts'
import { useBegun } from './lib/useBegun.ts'

/** Shows the gates one after the other, and then the working layout. There is no way back to a gate. */
export function App() {
  const [passed, setPassed] = useState(0)
  const [operatorName, setOperatorName] = useState('')
  useEffect(installPlayerHost, [])
  // Back before anybody can write there: what they begin would take its place.
  useBegun(begunChat)
  const next = useCallback(() => setPassed(passed + 1), [passed])
  const signedIn = (name: string) => {
    setOperatorName(name)
    next()
  }

  const Gate = gates[passed]
  return (
    <RestartDue>
      <UpdateNews>
        {Gate ? (
          <>
            <Gate onComplete={next} onAuthenticated={signedIn} />
            <GateStrip />
          </>
        ) : (
          <OperatorName value={operatorName}>
            <Layout />
          </OperatorName>
        )}
        <ProviderConsent held={Gate !== undefined} />
      </UpdateNews>
    </RestartDue>
  )
}
