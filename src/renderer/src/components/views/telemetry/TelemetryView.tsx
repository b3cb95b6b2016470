import { ViewHead } from '../ViewHead.tsx'

export function TelemetryView() {
  return (
    <>
      <ViewHead title="Telemetry" />
      <p className="empty view-body">Tasks are not available yet.</p>
    </>
  )
}
