/*
 * Offers the steps of drafting a workflow as channels, and lets the user break off what a model is
 * still writing. The calls to a model go through generate and share the current visit, which
 * carries the abort signal and the consent to costs. stopGenerating replaces that visit.
 */
import { handle, handleOr } from '../../../frame/messages/index.ts'
import { CANCELLED, doWork } from '../../../frame/work/index.ts'
import type { Visit } from './asking.ts'
import { buildGeneratorContext, checkSufficiency, generateDraft, generatePlanSummary } from './generator.ts'
import { serializeWorkflowSeed } from './seed.ts'
import { persistDraft, persistEnhancedDraft, persistFork } from './store.ts'

const explained = (error: string) => ({ error })
/**
 * Serves for a failed check and for one broken off, so neither holds the user up with questions.
 */
const sufficient = () => ({ sufficient: true, questions: [] })

export function registerDraftHandlers(): void {
  handle('workflow:stopGenerating', stopGenerating)
  handleOr('workflow:generateContext', explained, buildGeneratorContext)
  handleOr('workflow:checkSufficiency', sufficient, (brief, context) =>
    generate(visit => checkSufficiency(brief, context, visit), sufficient()),
  )
  handleOr('workflow:generatePlanSummary', explained, (brief, context) =>
    generate(visit => generatePlanSummary(brief, context, visit), explained(CANCELLED)),
  )
  handleOr('workflow:generateDraft', explained, (brief, context) =>
    generate(visit => generateDraft(brief, context, visit), explained(CANCELLED)),
  )
  handleOr('workflow:serializeWorkflowSeed', explained, serializeWorkflowSeed)
  handleOr('workflow:persistDraft', explained, persistDraft)
  handleOr('workflow:persistFork', explained, persistFork)
  handleOr('workflow:persistEnhancedDraft', explained, persistEnhancedDraft)
}

let leaving = new AbortController()
let visit: Visit = { signal: leaving.signal }

/**
 * An aborted signal stays aborted, so the next request needs a new controller. The new visit also
 * starts without mayCost, which ends the user's consent.
 */
function stopGenerating(): void {
  leaving.abort()
  leaving = new AbortController()
  visit = { signal: leaving.signal }
}

/** Generates something. If the user has left meanwhile, the answer is `left`, which is no failure. */
async function generate<T, Left>(run: (visit: Visit) => Promise<T>, left: Left): Promise<T | Left> {
  // Kept from the start, because stopGenerating replaces `visit` while this waits. The new visit's
  // signal isn't aborted, so asking that one would turn leaving into an error.
  const mine = visit
  try {
    return await doWork({ name: 'The draft of a workflow' }, () => run(mine))
  } catch (error) {
    if (mine.signal.aborted) return left
    throw error
  }
}
