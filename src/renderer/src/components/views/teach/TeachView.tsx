import { ViewHead } from '../ViewHead.tsx'

export function TeachView() {
  return (
    <>
      <ViewHead title="Teach" />
      <p className="empty view-body">Curricula are not available yet.</p>
    </>
  )
}
