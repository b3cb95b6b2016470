import type { Workflow } from '../../../../../../contract/index.ts'

interface WorkflowDetailProps {
  workflow: Workflow
  workflows: readonly Workflow[]
  onUpdated(workflow: Workflow): void
  onDeleted(): void
  onEnhance(seed: string): void
}

export function WorkflowDetail({ workflow }: WorkflowDetailProps) {
  return (
    <section aria-label={workflow.name}>
      <header className="head-row">
        <h2 className="title">{workflow.name}</h2>
      </header>
    </section>
  )
}
