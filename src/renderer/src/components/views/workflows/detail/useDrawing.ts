import { useCallback, useEffect, useRef, useState } from 'react'
import type { NewEdgeInput, StepEdge, StepPatch, WorkflowStep } from '../../../../../../contract/index.ts'
import { alternativeJoins } from '../../../../../../contract/joins.ts'
import { messageOf } from '../../../../../shared/index.ts'
import { type Place, placeForNext, waysBeside, waysInTheWay, withPlaces } from '../canvas/layout.ts'

interface Drawing {
  readonly steps: readonly WorkflowStep[]
  readonly edges: readonly StepEdge[]
}

type Change = (drawing: Drawing) => Drawing

const NOTHING: Drawing = { steps: [], edges: [] }

export interface NewStep extends Place {
  readonly agentId: string | undefined
  readonly nodeType: WorkflowStep['nodeType']
}

export type Outcome<T = unknown> =
  { readonly ok: true; readonly answer?: T } | { readonly ok: false; readonly error: string }

const WAY = ['fromStepId', 'toStepId', 'toWorkflowId', 'branchLabel'] as const

const isSameWay = (one: NewEdgeInput, other: NewEdgeInput) =>
  WAY.every(field => (one[field] || null) === (other[field] || null))

/**
 * Of each workflow, the ids of the connections that were stored beside the user's own, and that nobody has drawn since. They
 * are known for as long as the page is open: the user may look at another workflow between two branches.
 */
const undrawnWays = new Map<string, readonly string[]>()

/** What models answer instead. */
const OPPOSITES = new Map([
  ['yes', 'No'],
  ['no', 'Yes'],
])

const GONE = 'The step could not be changed: it is no longer there.'

/**
 * The steps of the open workflow and their connections. A change is shown at once and then stored. If that is refused,
 * the stored state is shown again, with the reason.
 */
export function useDrawing(workflowId: string) {
  const [drawing, setDrawing] = useState<Drawing | null>(null)
  const [error, setError] = useState<string | null>(null)
  // The latest state, even before it is drawn. One change can follow another before that.
  const drawn = useRef<Drawing>(NOTHING)
  const changes = useRef(0)
  const last = useRef<Promise<unknown>>(Promise.resolve())

  const show = useCallback((change: Change) => {
    changes.current++
    drawn.current = change(drawn.current)
    setDrawing(drawn.current)
  }, [])

  const load = useCallback(async (): Promise<void> => {
    const before = changes.current
    const { workflows } = window.tavik
    const [steps, edges] = await Promise.all([
      workflows.listSteps(workflowId),
      workflows.listEdges(workflowId),
    ])
    // The user has changed something while this was being read, so it is read again.
    if (before !== changes.current) return load()
    show(({ steps: shown }) => ({ steps: withPlaces(steps, edges, shown), edges }))
  }, [workflowId, show])

  const attempt = useCallback(
    async <T>(store: () => Promise<T>): Promise<Outcome<T>> => {
      try {
        const answer = await store()
        setError(null)
        return { ok: true, answer }
      } catch (failure) {
        const reason = messageOf(failure)
        setError(reason)
        await load().catch(() => {})
        return { ok: false, error: reason }
      }
    },
    [load],
  )

  useEffect(() => {
    void attempt(load)
  }, [attempt, load])

  /** Makes one change after the other, since each depends on what is drawn already. */
  const inTurn = <T>(store: () => Promise<T>): Promise<Outcome<T>> => {
    const outcome = last.current.then(() => attempt(store))
    last.current = outcome
    return outcome
  }

  /** Adds a step and answers its place. */
  const addStep = ({ agentId, nodeType, ...wanted }: NewStep): Promise<Outcome<Place>> =>
    inTurn(async () => {
      if (!agentId) throw new Error('Hire an agent first: every step needs somebody who does it.')
      const { steps, edges } = drawn.current
      const stepOrder = Math.max(0, ...steps.map(step => step.stepOrder)) + 1
      const place = placeForNext(steps, edges, wanted)
      const added = await window.tavik.workflows.addStep({
        workflowId,
        name: `${nodeType === 'decision' ? 'Decision' : 'Action'} ${stepOrder}`,
        stepOrder,
        agentId,
        instructionTemplate: '',
        outputType: nodeType === 'decision' ? 'None' : 'Text',
        nodeType,
        joinMode: 'all',
        storeToMemory: false,
        canvasX: place.x,
        canvasY: place.y,
      })
      if (!added) throw new Error('The step could not be added. Try again.')
      show(({ steps, edges }) => ({ steps: [...steps, added], edges }))
      return place
    })

  const changeSteps = async (patches: ReadonlyMap<string, StepPatch>) => {
    show(({ steps, edges }) => ({
      steps: steps.map(step => (patches.has(step.id) ? { ...step, ...patches.get(step.id) } : step)),
      edges,
    }))
    const { updateStep } = window.tavik.workflows
    const stored = await Promise.all([...patches].map(([id, patch]) => updateStep(id, patch)))
    if (stored.includes(null)) throw new Error(GONE)
  }
  const updateSteps = (patches: ReadonlyMap<string, StepPatch>) => attempt(() => changeSteps(patches))

  /**
   * Decides whether steps wait for all connections that lead to them. If these are alternatives, only one of them is
   * ever used, so such a step doesn't wait. All others keep what the user has chosen.
   */
  const settleJoins = (before: readonly StepEdge[]) => {
    const { steps, edges } = drawn.current
    const [was, is] = [alternativeJoins(before), alternativeJoins(edges)]
    const other = steps.filter(({ id }) => was.has(id) !== is.has(id))
    return changeSteps(new Map(other.map(({ id }) => [id, { joinMode: is.has(id) ? 'any' : 'all' }])))
  }

  /**
   * Deletes a step. What followed it then follows what came before it, or a mail could go out before the approval that
   * was drawn in front of it. If nothing followed it, the branch of a decision stays, and ends there.
   */
  const deleteStep = (id: string) =>
    inTurn(async () => {
      const { workflows } = window.tavik
      const before = drawn.current.edges
      const into = before.filter(edge => edge.toStepId === id)
      const next = before.filter(edge => edge.fromStepId === id && (edge.toStepId || edge.toWorkflowId))
      const bridges = into.flatMap(({ fromStepId, branchLabel }) =>
        next.map(({ toStepId, toWorkflowId }) => ({ fromStepId, toStepId, toWorkflowId, branchLabel })),
      )
      // All answers of a deleted decision can lead to the same place.
      const isDrawn = (way: NewEdgeInput, index: number) =>
        [...before, ...bridges.slice(0, index)].some(edge => isSameWay(edge, way))
      const added = await Promise.all(
        bridges.filter((way, index) => !isDrawn(way, index)).map(workflows.addEdge),
      )
      // Between connections that nobody has drawn, nobody has drawn the new ones either.
      const undrawn = undrawnWays.get(workflowId) ?? []
      const around = [...into, ...next].map(edge => edge.id)
      const follow = around.every(id => undrawn.includes(id)) ? added.map(edge => edge.id) : []
      undrawnWays.set(workflowId, [...undrawn.filter(id => !around.includes(id)), ...follow])
      const lost = into.filter(edge => !edge.branchLabel || next.length > 0)
      show(({ steps, edges }) => ({
        steps: steps.filter(step => step.id !== id),
        edges: edges
          .filter(edge => edge.fromStepId !== id && !lost.includes(edge))
          .map(edge => (edge.toStepId === id ? { ...edge, toStepId: null } : edge))
          .concat(added),
      }))
      const deleted = await Promise.all([
        ...lost.map(edge => workflows.deleteEdge(edge.id)),
        workflows.deleteStep(id),
      ])
      if (!deleted.at(-1)) throw new Error('The step could not be deleted. Try again.')
      await settleJoins(before)
    })

  /**
   * Replaces connections; one with an id is changed. Old ones are removed only after the new ones have been stored. What is
   * drawn already isn't drawn twice. Answers the connections that are wanted, and then those stored beside them.
   */
  const replaceEdges = (old: readonly StepEdge[], wanted: readonly (NewEdgeInput & { id?: string })[]) =>
    inTurn(async () => {
      const { workflows } = window.tavik
      const before = drawn.current.edges
      const others = before.filter(edge => !old.some(({ id }) => id === edge.id))
      const isFirst = before.length === 0
      const implied: NewEdgeInput[] = isFirst ? [...waysBeside(drawn.current.steps, wanted)] : []
      const [{ fromStepId = '', branchLabel } = {}] = wanted
      // With one answer alone, a decision would always give that. Another one ends the run, until two are drawn.
      if (branchLabel && wanted.length === 1 && !before.some(edge => edge.fromStepId === fromStepId))
        implied.push({ fromStepId, branchLabel: OPPOSITES.get(branchLabel.toLowerCase()) ?? 'Otherwise' })
      const stored: StepEdge[] = []
      for (const { id, ...edge } of [...wanted, ...implied] as typeof wanted) {
        const same = [...others, ...stored].find(each => isSameWay(each, edge))
        stored.push(
          same ?? ((id && (await workflows.updateEdge(id, edge))) || (await workflows.addEdge(edge))),
        )
      }
      const ids = stored.map(({ id }) => id)
      const earlier = isFirst ? [] : (undrawnWays.get(workflowId) ?? [])
      const beside = [...earlier.filter(id => !ids.includes(id)), ...ids.slice(wanted.length)]
      const undrawn = others.filter(({ id }) => beside.includes(id))
      // Who takes the first one back has the steps in their order again.
      const isTakenBack =
        old.length > 0 &&
        wanted.length === 0 &&
        undrawn.length === others.length &&
        undrawn.length === beside.length
      const all = [...others, ...stored]
      const inTheWay = waysInTheWay(all, undrawn, wanted)
      const ways = isTakenBack ? [] : all.filter(edge => !inTheWay.includes(edge))
      const stay = beside.filter(id => !inTheWay.some(edge => edge.id === id))
      undrawnWays.set(workflowId, stay)
      const gone = before.filter(({ id }) => !ways.some(edge => edge.id === id))
      show(({ steps, edges }) => {
        const kept = edges
          .filter(({ id }) => !gone.some(edge => edge.id === id))
          .map(edge => stored.find(({ id }) => id === edge.id) ?? edge)
        return { steps, edges: [...kept, ...stored.filter(edge => !kept.includes(edge))] }
      })
      for (const edge of gone) await workflows.deleteEdge(edge.id)
      await settleJoins(before)
      return stored
    })

  return { drawing, error, load, addStep, updateSteps, deleteStep, replaceEdges }
}

export type DrawingTools = ReturnType<typeof useDrawing>
