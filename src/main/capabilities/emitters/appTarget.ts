import { resolveAppTarget } from '../../control/index.ts'
import { ExplainedError } from '../../errors/index.ts'

/** The application that a name or a bundle id stands for. */
export async function appTarget(app: string): Promise<string> {
  const target = await resolveAppTarget(app)
  if (!target.ok) throw new ExplainedError(target.reason)
  return target.bundleId
}
