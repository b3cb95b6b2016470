import { ViewHead } from '../ViewHead.tsx'

export function WorkflowsPanel() {
  return (
    <>
      <ViewHead title="Workflows" />
      <p className="empty view-body">Workflows are not available yet.</p>
    </>
  )
}
