import { C } from '../../palette.ts'
import { useRecords } from '../records/useRecords.ts'
import { ProjectSwitcher } from './ProjectSwitcher.tsx'

/** The switcher with the project that the whole layout works on. */
export function TitleBarSwitcher() {
  const { context } = useRecords()
  return (
    <div data-tvk-read-surface="projects" style={{ minWidth: 0 }}>
      <ProjectSwitcher
        activeProjectId={context.value?.projectId ?? null}
        onContextChange={projectId => context.replace({ projectId })}
        C={C}
      />
    </div>
  )
}
