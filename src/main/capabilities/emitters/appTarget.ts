import { resolveAppTarget } from '../../control/index.ts'

/** The application that a name or a bundle id stands for. */
export async function appTarget(app: string): Promise<string> {
  const target = await resolveAppTarget(app)
  if (!target.ok) throw new Error(target.reason)
  return target.bundleId
}
