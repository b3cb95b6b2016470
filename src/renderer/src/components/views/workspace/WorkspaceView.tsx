import { ViewHead } from '../ViewHead.tsx'

export function WorkspaceView() {
  return (
    <>
      <ViewHead title="Workspace" />
      <p className="empty view-body">The workspace’s folders are not available yet.</p>
    </>
  )
}
