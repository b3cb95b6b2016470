import type { NewStepInput } from '../src/contract/index.ts'
import type { AppWindow } from './window.ts'

/** A step for `draw`. Its agent is given by name. */
export interface Draft extends Partial<Omit<NewStepInput, 'agentId'>> {
  readonly name: string
  readonly agent: string
}

/** Creates a workflow and answers its id. Connections have the form "From > To" or "From > To: label". */
export const draw = (main: AppWindow, name: string, drafts: readonly Draft[], ...ways: readonly string[]) =>
  main.page.evaluate(
    async ([name, drafts, ways]) => {
      const { agents, workflows } = window.tavik
      const workflow = await workflows.create({ name })
      const workforce = await agents.list('ws-default')
      const ids = new Map<string, string>()
      for (const [index, { agent, ...draft }] of drafts.entries()) {
        const agentId = workforce.find(each => each.name === agent)?.id ?? ''
        const basis = {
          workflowId: workflow?.id ?? '',
          stepOrder: index + 1,
          agentId,
          outputType: 'None',
        } as const
        const step = await workflows.addStep({ ...basis, instructionTemplate: draft.name, ...draft })
        ids.set(draft.name, step?.id ?? '')
      }
      for (const way of ways) {
        const [, from = '', to = '', branchLabel = null] = /^(.+) > (.+?)(?:: (.+))?$/.exec(way) ?? []
        await workflows.addEdge({ fromStepId: ids.get(from) ?? '', toStepId: ids.get(to), branchLabel })
      }
      return workflow?.id ?? ''
    },
    [name, drafts, ways] as const,
  )

/** Starts a workflow, and answers the id of its run. */
export const run = (main: AppWindow, workflowId: string) =>
  main.page.evaluate(async id => {
    const answer = await window.tavik.workflows.run(id)
    return answer.ok ? answer.runId : answer.error
  }, workflowId)
