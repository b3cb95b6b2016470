import { useCallback, useLayoutEffect, useRef, useState } from 'react'
import type {
  GeneratorContext,
  PlanSummary,
  Workflow,
  WorkflowDraft,
} from '../../../../../../contract/index.ts'
import { DEFAULT_WS_ID } from '../../../../../../contract/workspace.ts'
import { failureSentence, messageOf, type Succeeded } from '../../../../../shared/index.ts'
import { briefOf, checkConsistency, formatPlanAsText, nameOfDraft, triggerFinding } from './texts.ts'
import type { Words } from './useWords.ts'

/** What the wizard was opened for. Each press of a button that opens it creates a new one. */
export interface Opening {
  /** The workflow to change, with its steps as text. If absent, a new one is created. */
  readonly enhanced?: { readonly workflow: Workflow; readonly seed: string }
}

interface Planned {
  readonly brief: string
  readonly context: GeneratorContext
  readonly plan: PlanSummary
}

interface Drafted extends Planned {
  readonly draft: WorkflowDraft
  /** How the draft differs from the plan. */
  readonly differences: readonly string[]
  /** What the user still has to do. */
  readonly open: readonly string[]
}

interface Form {
  readonly at: 'form'
  /** Questions about what the description leaves open. If there are none, the user is asked for the description. */
  readonly questions: readonly string[]
  readonly rounds: number
}

export type Stage =
  | Form
  | { readonly at: 'work'; readonly doing: string; readonly since: string }
  | ({ readonly at: 'plan' } & Planned)
  | ({ readonly at: 'draft' } & Drafted)
  | { readonly at: 'error'; readonly error: string }

const DESCRIPTION: Form = { at: 'form', questions: [], rounds: 0 }
const MOST_ROUNDS = 2

interface Owner {
  readonly opening: Opening | null
  readonly words: Words
  onSaved(workflow: Workflow | null): void
}

/** Leads from a description to a stored draft. If the user leaves the wizard, the model is stopped. */
export function useGeneration({ opening, words, onSaved }: Owner) {
  const [stage, setStage] = useState<Stage>(DESCRIPTION)
  const form = useRef(DESCRIPTION)
  const newest = useRef(0)
  const { workflows } = window.tavik
  const enhanced = opening?.enhanced

  const show = useCallback((next: Stage) => {
    if (next.at === 'form') form.current = next
    setStage(next)
  }, [])

  useLayoutEffect(() => {
    if (!opening) return
    return () => {
      newest.current++
      show(DESCRIPTION)
      void window.tavik.workflows.stopGenerating()
    }
  }, [opening, show])

  type Say = (doing: string) => void

  /** Answers as a control does, so that the chief hears of a failure, too. */
  async function work(run: (say: Say) => Promise<Stage | null>) {
    const mine = ++newest.current
    const since = new Date().toISOString()
    const say = (doing: string) => {
      if (mine !== newest.current) throw new Error('The user has left')
      show({ at: 'work', doing, since })
    }
    const next = await run(say).catch((error): Stage => ({ at: 'error', error: messageOf(error) }))
    if (!next || mine !== newest.current) return
    show(next)
    if (next.at === 'error') return { ok: false, error: next.error } as const
  }

  const runGenerate = () =>
    work(async say => {
      say('✦ Expanding description…')
      const brief = briefOf(words, await expand(words.description), enhanced?.seed)
      const context = granted(await workflows.generateContext(DEFAULT_WS_ID))
      const rounds = form.current.rounds + 1
      if (rounds <= MOST_ROUNDS) {
        say('✦ Checking for gaps…')
        const { sufficient, questions } = await workflows.checkSufficiency(brief, context)
        if (!sufficient && questions.length > 0) return { at: 'form', questions, rounds }
      }
      say('✦ Planning your workflow…')
      const plan = granted(await workflows.generatePlanSummary(brief, context))
      return { at: 'plan', brief, context, plan }
    })

  const approvePlan = (planned: Planned) =>
    work(async say => {
      const { brief, context, plan } = planned
      say('✦ Building workflow draft…')
      const binding = `APPROVED PLAN (binding — match this structure exactly):\n${formatPlanAsText(plan)}`
      const draft = granted(await workflows.generateDraft(`${brief}\n\n${binding}`, context))
      const differences = checkConsistency(plan, draft, context)
      const open = [...draft.unresolved, ...triggerFinding(draft, enhanced?.workflow ?? null)]
      const drafted = { ...planned, draft, differences, open }
      if (differences.length + open.length > 0) return { ...drafted, at: 'draft' }
      return persistAndOpen(drafted, say)
    })

  async function persistAndOpen({ brief, context, draft }: Drafted, say: Say): Promise<null> {
    say('✦ Saving draft…')
    // Read again, since it may have been switched on or deleted meanwhile.
    const original = enhanced ? await workflows.get(enhanced.workflow.id) : null
    const { id, name, status } = original ?? { name: words.description }
    const stored = !id
      ? workflows.persistDraft(nameOfDraft(name), brief, draft, context)
      : status === 'draft'
        ? workflows.persistEnhancedDraft(id, name, brief, draft, context)
        : workflows.persistFork(id, nameOfDraft(name), brief, draft, context)
    onSaved(await workflows.get(granted(await stored).workflowId))
    return null
  }

  return {
    stage,
    runGenerate,
    approvePlan,
    proceedAnyway: (drafted: Drafted) => work(say => persistAndOpen(drafted, say)),
    describeAnew: () => show(DESCRIPTION),
    reviewAgain: ({ brief, context, plan }: Planned) => show({ at: 'plan', brief, context, plan }),
    tryAgain: () => show(form.current),
  }
}

/** The description with everything that it takes for granted. If no model can help, it stays as it is. */
async function expand(description: string): Promise<string> {
  const answer = await window.tavik.ai.optimizePrompt({
    content: description,
    targetProvider: '',
    targetModel: '',
    purpose: 'workflow-generation',
    outputType: 'Text',
  })
  return answer.success ? answer.optimized : description
}

function granted<T>(answer: T): Succeeded<T> {
  const refusal = failureSentence(answer)
  if (refusal !== null) throw new Error(refusal)
  return answer as Succeeded<T>
}
