import { ViewHead } from '../ViewHead.tsx'

export function MemoryView() {
  return (
    <>
      <ViewHead title="Memory" />
      <p className="empty view-body">The notes of the memory vault are not available yet.</p>
    </>
  )
}
