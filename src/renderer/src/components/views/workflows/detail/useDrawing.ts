/*
 * Keeps one workflow's steps and lines in a ref and in React state, and stores changes through
 * `window.tavik`. A change passes through `show`, which updates both and raises a counter, while
 * `attempt` turns success or failure into an `Outcome` and reloads after a failure. Adding or
 * deleting a step and changing lines wait for each other in `inTurn` and go through `redraw`,
 * which shows, stores and reads again. `updateSteps` doesn't queue: its patches are shown at once.
 */
import { useCallback, useEffect, useRef, useState } from 'react'
import type { StepPatch, WorkflowStep } from '../../../../../../contract/index.ts'
import { type Lines, withTrigger } from '../../../../../../contract/lines.ts'
import { messageOf } from '../../../../../shared/index.ts'
import { type Place, placeForNext, withPlaces } from '../canvas/layout.ts'
import { takenBy, withLine, withoutLines, withoutStep, withStep } from './lines.ts'

interface Drawing {
  readonly steps: readonly WorkflowStep[]
  readonly edges: Lines
}

type Change = (drawing: Drawing) => Drawing

const NOTHING: Drawing = { steps: [], edges: [] }

export interface NewStep extends Place {
  readonly agentId: string | undefined
  readonly nodeType: WorkflowStep['nodeType']
}

export type Outcome<T = unknown> =
  { readonly ok: true; readonly answer?: T } | { readonly ok: false; readonly error: string }

const GONE = 'The step could not be changed: it is no longer there.'

/**
 * The steps of the open workflow and their connections. A change is shown at once and then stored. If that is refused,
 * the stored state is shown again, with the reason.
 */
export function useDrawing(workflowId: string) {
  const [drawing, setDrawing] = useState<Drawing | null>(null)
  const [error, setError] = useState<string | null>(null)
  /** What the latest line has taken away. */
  const [taken, setTaken] = useState<Lines>([])
  // The latest state, even before it is drawn. One change can follow another before that.
  const drawn = useRef<Drawing>(NOTHING)
  // Raised by each `show`, also by the one that ends a `load`. So of two loads that overlap, the
  // later to finish reads again.
  const changes = useRef(0)
  const last = useRef<Promise<unknown>>(Promise.resolve())

  const show = useCallback((change: Change) => {
    changes.current++
    drawn.current = change(drawn.current)
    setDrawing(drawn.current)
  }, [])

  const load = useCallback(async (): Promise<void> => {
    // If this is 4 and `updateSteps` shows a patch during the reading, the count is 5 afterwards.
    // The answer is then dropped, as it could cover the patch with older steps.
    const before = changes.current
    const { workflows } = window.tavik
    const [steps, edges] = await Promise.all([
      workflows.listSteps(workflowId),
      workflows.listEdges(workflowId),
    ])
    // The user has changed something while this was being read, so it is read again.
    if (before !== changes.current) return load()
    show(({ steps: shown }) => ({
      steps: withPlaces(steps, edges, shown),
      edges: withTrigger(steps, edges),
    }))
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
        // Called directly, since `attempt` would clear the reason just set once the reload
        // succeeds. If the reload fails too, the caller still gets the first reason.
        await load().catch(() => {})
        return { ok: false, error: reason }
      }
    },
    [load],
  )

  // `load` is rebuilt for another `workflowId`, which makes this run again.
  useEffect(() => {
    void attempt(load)
  }, [attempt, load])

  /** Makes one change after the other, since each depends on what is drawn already. */
  const inTurn = <T>(store: () => Promise<T>): Promise<Outcome<T>> => {
    // `attempt` catches what `store` throws, so a refused change doesn't block the ones queued
    // behind it.
    const outcome = last.current.then(() => attempt(store))
    last.current = outcome
    return outcome
  }

  /** Adds a step and answers its place. */
  const addStep = ({ agentId, nodeType, ...wanted }: NewStep): Promise<Outcome<Place>> =>
    inTurn(async () => {
      if (!agentId) throw new Error('Hire an agent first: every step needs somebody who does it.')
      const { steps, edges } = drawn.current
      // Orders 1, 2 and 5 give 6, so gaps aren't filled. The 0 makes the first step of an empty
      // workflow 1, where `Math.max` without arguments would give -Infinity.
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
      // The step has to be stored first, because its lines need the id that comes back.
      await redraw(({ steps, edges }) => ({
        steps: [...steps, added],
        edges: withStep(edges, workflowId, added.id),
      }))
      return place
    })

  const updateSteps = (patches: ReadonlyMap<string, StepPatch>) =>
    attempt(async () => {
      show(({ steps, edges }) => ({
        steps: steps.map(step => (patches.has(step.id) ? { ...step, ...patches.get(step.id) } : step)),
        edges,
      }))
      const { updateStep } = window.tavik.workflows
      const stored = await Promise.all([...patches].map(([id, patch]) => updateStep(id, patch)))
      // One missing step fails the whole call. The reload that follows shows what was stored of
      // the other patches.
      if (stored.includes(null)) throw new Error(GONE)
    })

  /** Changes the drawing. What else has to be stored follows its lines. */
  const redraw = async (change: Change, storeRest = async () => {}) => {
    setTaken([])
    show(change)
    // Read from the ref, which has the change already. The `drawing` of this render may still be
    // the old one.
    await window.tavik.workflows.draw(workflowId, drawn.current.edges)
    await storeRest()
    await load()
  }

  const deleteStep = (id: string) =>
    inTurn(() =>
      redraw(
        ({ steps, edges }) => ({
          steps: steps.filter(step => step.id !== id),
          edges: withoutStep(edges, id),
        }),
        async () => {
          const isDeleted = await window.tavik.workflows.deleteStep(id)
          if (!isDeleted) throw new Error('The step could not be deleted. Try again.')
        },
      ),
    )

  /** Draws connections in place of these. */
  const connect = (old: Lines, wanted: Lines) =>
    inTurn(async () => {
      const others = drawn.current.edges.filter(edge => !old.some(({ id }) => id === edge.id))
      const edges = wanted.reduce(withLine, others)
      await redraw(({ steps }) => ({ steps, edges }))
      // Has to follow `redraw`, which empties `taken` first. If storing fails, `redraw` throws and
      // this is not reached.
      setTaken(takenBy(wanted, others, edges))
    })

  const disconnect = (gone: Lines) =>
    inTurn(() => redraw(({ steps, edges }) => ({ steps, edges: withoutLines(edges, gone) })))

  return { drawing, error, taken, load, addStep, updateSteps, deleteStep, connect, disconnect }
}

export type DrawingTools = ReturnType<typeof useDrawing>
