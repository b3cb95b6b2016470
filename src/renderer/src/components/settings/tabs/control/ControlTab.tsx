import { ControlDiagnosticsSection } from './ControlDiagnosticsSection.tsx'
import { CuModelSection } from './CuModelSection.tsx'
import { RecordingSection } from './RecordingSection.tsx'

/** Settings for Kaelo's work in other applications: the model, the system's permissions, and what is recorded. */
export function ControlTab() {
  return (
    <>
      <CuModelSection />
      <ControlDiagnosticsSection />
      <RecordingSection />
    </>
  )
}
