import { ViewHead } from '../ViewHead.tsx'

export function EventsView() {
  return (
    <>
      <ViewHead title="Events" />
      <p className="empty view-body">The record of events is not available yet.</p>
    </>
  )
}
