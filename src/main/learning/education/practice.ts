/*
 * Starts a supervised task on the screen for a module of tier 3, or reports that no practice took
 * place. The run's id leads through examOf to the module and its learner, and these supply the
 * goal and the agent of the task. A wrong tier is thrown as an error, whereas a lacking target is
 * an ordinary result, so callers must look at what they get back.
 */
import type { CuStartResult, Tier3NotRunReport } from '../../../contract/index.ts'
import { ExplainedError } from '../../frame/errors/index.ts'
import { DEFAULT_WS_ID } from '../../frame/storage/index.ts'
import { startComputerUseTask } from '../../screens/screenTasks/index.ts'
import { examOf } from './assessment.ts'

const NOT_RUN: Tier3NotRunReport = {
  status: 'NOT RUN',
  reason:
    "No real practice environment is configured for this module (tier-3 requires a live target of the curriculum's domain). Simulating or mocking one would fabricate practice evidence, so this is refused rather than faked.",
  requiredToRun: [
    'a real environment for the domain (an account with access, a browser session on its console)',
    'a running target the OS can see (targetApp appId), with page reading as the preferred access path where available',
    'Computer Use master toggle ON (standing consent)',
    'start gated: educational practice is INFERRED consent → the policy gates the start; trust mode supervises each action',
  ],
}

/** Practice in a real application. The user has approved its start, and approves each of its steps. */
export async function runTier3Practice(
  moduleRunId: string,
  targetApp?: string,
): Promise<Tier3NotRunReport | CuStartResult> {
  const { module, learner } = examOf(moduleRunId)
  if (module.practice_tier !== 3) {
    throw new ExplainedError(
      `Module "${module.title}" is tier ${module.practice_tier} — tier-3 practice does not apply.`,
    )
  }
  // An empty name counts as no target too. The tier was checked before, so a module of another
  // tier throws even without a target.
  if (!targetApp) return NOT_RUN
  // Only the first objective enters the goal: ["Set a quota","Read a bill"] gives "Set a quota".
  // With an empty list the goal simply ends after the colon.
  const [objective = '']: string[] = JSON.parse(module.objectives_json)
  return startComputerUseTask({
    workspaceId: DEFAULT_WS_ID,
    agentId: learner.id,
    goal: `Tier-3 supervised practice for module "${module.title}": ${objective}`,
    targetApp,
    mode: 'supervised',
    consent: 'inferred',
    effect: 'reversible',
  })
}
