import { useCallback, useState } from 'react'
import { GateStrip } from './components/gates/GateStrip.tsx'
import { gates } from './components/gates/gates.ts'
import { Layout } from './components/layout/Layout.tsx'
import { UpdateNews } from './components/update/UpdateNews.tsx'

/** The gates one after the other, forward only, then the working layout. */
export function App() {
  const [passed, setPassed] = useState(0)
  const next = useCallback(() => setPassed(passed + 1), [passed])

  const Gate = gates[passed]
  return (
    <UpdateNews>
      {Gate ? (
        <>
          <Gate onComplete={next} />
          <GateStrip />
        </>
      ) : (
        <Layout />
      )}
    </UpdateNews>
  )
}
