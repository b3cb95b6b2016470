import { ViewHead } from '../ViewHead.tsx'

export function DashboardView() {
  return (
    <>
      <ViewHead title="Dashboard" />
      <p className="empty view-body">The figures of the workspace are not available yet.</p>
    </>
  )
}
