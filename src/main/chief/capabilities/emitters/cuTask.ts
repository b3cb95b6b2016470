import { randomUUID } from 'node:crypto'
import type { CuConsent, CuEffect, CuExpectation, CuTaskProposal } from '../../../../contract/index.ts'
import { locateWindow, resolveAppTarget } from '../../../frame/desktopAccess/index.ts'
import { ExplainedError } from '../../../frame/errors/index.ts'
import { checkComputerUseDispatch } from '../../../records/governance/index.ts'
import { computeGateDecision } from '../../../screens/screenTasks/index.ts'
import { isPureOpenSiteGoal } from '../../../services/browser/index.ts'
import type { CapabilityParams } from '../catalogue/index.ts'
import type { DispatchContext } from '../context.ts'
import { textParam } from './emitter.ts'
import { isConcretePath } from './filePaths.ts'

const OPEN_SITE =
  "Opening or showing a public website is not a computer-use task. Emit web.open with the URL instead — it opens the site in the user's default browser instantly, with no approvals. (If the user asked you to READ the site, web.read already renders it and auto-opens user-named sites for reference.)"

/** Proposes a task; the card that shows it is what starts one. */
export async function cuTask(params: CapabilityParams, context: DispatchContext): Promise<CuTaskProposal> {
  const { workspaceId, chiefAgentId } = context
  const goal = String(params.goal)
  const targetApp = String(params.targetApp)
  if (isPureOpenSiteGoal(goal)) throw new ExplainedError(OPEN_SITE)

  const { decision, reason } = checkComputerUseDispatch(workspaceId, chiefAgentId, targetApp)
  if (decision === 'block') throw new ExplainedError(reason)
  if (process.platform === 'darwin' || process.platform === 'win32') await requireWindow(targetApp)

  const consent = context.isOwnWish !== false ? (params.consent as CuConsent) : 'inferred'
  const effect = params.effect as CuEffect
  return {
    id: randomUUID(),
    goal,
    targetApp,
    consent,
    effect,
    computedGateDecision: computeGateDecision(consent, effect),
    filesystemExpectation: expectedFile(textParam(params.filesystemExpectation)),
    expectationType: (params.expectationType as CuExpectation | undefined) ?? 'exists',
  }
}

async function requireWindow(targetApp: string): Promise<void> {
  const location = await locateWindow(targetApp)
  if (location.found) return
  // Windows belong to “Notizen” where the application is known as “Notes”, too.
  const target = await resolveAppTarget(targetApp)
  if (target.ok && (await locateWindow(target.bundleId)).found) return
  throw new ExplainedError(`target not reachable — ${location.message}`)
}

function expectedFile(given: string | undefined): string | null {
  if (!given) return null
  if (isConcretePath(given)) return given
  console.warn(
    `[CU:expectation] dropping placeholder filesystemExpectation '${given}' — not a real path; task will be judged on its own report`,
  )
  return null
}
