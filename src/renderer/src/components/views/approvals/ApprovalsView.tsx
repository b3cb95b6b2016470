import { ViewHead } from '../ViewHead.tsx'

export function ApprovalsView() {
  return (
    <>
      <ViewHead title="Approvals" />
      <p className="empty view-body">Approvals are not available yet.</p>
    </>
  )
}
