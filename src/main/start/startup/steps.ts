/** One step of start-up. */
export interface Step {
  readonly name: string
  /** Does the step. If it returns a promise, the start waits for that. */
  readonly run: () => unknown
  /** What the log says if the step fails. The start then goes on; without a warning, it ends. */
  readonly warning?: string
}

export async function runSteps(steps: readonly Step[]): Promise<void> {
  const times: string[] = []
  for (const { name, run, warning } of steps) {
    const begun = performance.now()
    try {
      const result = run()
      if (result instanceof Promise) await result
    } catch (error) {
      console.warn(warning ?? `[Start] The step '${name}' failed:`, error)
      if (!warning) throw error
    }
    const took = Math.round(performance.now() - begun)
    if (took > 0) times.push(`${name} ${took}`)
  }
  console.log(`[Start] Milliseconds: ${times.join(', ')}`)
}
