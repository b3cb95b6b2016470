/*
 * Connects the pages' requests about workflow drafts with the functions that generate, serialize
 * and store them. The three that pass through generate share one abort signal, so a single stop
 * ends whichever of them are under way; the others don't hear of it.
 */
import { handle, handleOr } from '../../messages/index.ts'
import { CANCELLED, doWork } from '../../work/index.ts'
import { buildGeneratorContext, checkSufficiency, generateDraft, generatePlanSummary } from './generator.ts'
import { serializeWorkflowSeed } from './seed.ts'
import { persistDraft, persistEnhancedDraft, persistFork } from './store.ts'

const explained = (error: string) => ({ error })
/**
 * Also the answer when the check fails or is stopped: it then asks no questions, so it holds up no
 * draft.
 */
const sufficient = () => ({ sufficient: true, questions: [] })

export function registerDraftHandlers(): void {
  handle('workflow:stopGenerating', stopGenerating)
  handleOr('workflow:generateContext', explained, buildGeneratorContext)
  handleOr('workflow:checkSufficiency', sufficient, (brief, context) =>
    generate(signal => checkSufficiency(brief, context, signal), sufficient()),
  )
  handleOr('workflow:generatePlanSummary', explained, (brief, context) =>
    generate(signal => generatePlanSummary(brief, context, signal), explained(CANCELLED)),
  )
  handleOr('workflow:generateDraft', explained, (brief, context) =>
    generate(signal => generateDraft(brief, context, signal), explained(CANCELLED)),
  )
  handleOr('workflow:serializeWorkflowSeed', explained, serializeWorkflowSeed)
  handleOr('workflow:persistDraft', explained, persistDraft)
  handleOr('workflow:persistFork', explained, persistFork)
  handleOr('workflow:persistEnhancedDraft', explained, persistEnhancedDraft)
}

let leaving = new AbortController()

function stopGenerating(): void {
  leaving.abort()
  // An aborted controller stays aborted, so without a new one every later generation would be
  // stopped at its start.
  leaving = new AbortController()
}

/** Whoever has left gets `left`, which is no failure. */
async function generate<T, Left>(run: (signal: AbortSignal) => Promise<T>, left: Left): Promise<T | Left> {
  // Taken once at the start: after a stop, `leaving` is already the next controller, whose signal
  // isn't aborted.
  const { signal } = leaving
  try {
    return await doWork({ name: 'The draft of a workflow' }, () => run(signal))
  } catch (error) {
    if (signal.aborted) return left
    throw error
  }
}
