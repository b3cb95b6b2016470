import { ControlDiagnosticsSection } from './ControlDiagnosticsSection.tsx'
import { CuModelSection } from './CuModelSection.tsx'
import { RecordingSection } from './RecordingSection.tsx'

/** How Kaelo works in other applications: with which model, whether this computer lets it, and what is kept of it. */
export function ControlTab() {
  return (
    <>
      <CuModelSection />
      <ControlDiagnosticsSection />
      <RecordingSection />
    </>
  )
}
