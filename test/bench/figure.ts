/**
 * A figure: how long the application takes for something, divided by the time of the simplest way to do the same. Both
 * are measured in the same run.
 */
export interface Figure {
  readonly name: string
  readonly limit: number
  readonly rounds: number
  /** The only system on which this can be measured. If absent, it is every one. */
  readonly on?: NodeJS.Platform
  prepare(): Promise<Measurement>
}

/** Both functions answer milliseconds. They are called in turns. */
export interface Measurement {
  ours(): Promise<number>
  bare(): Promise<number>
  end(): Promise<void>
}

export interface Result {
  readonly ours: number
  readonly bare: number
  readonly ratio: number
}

/** Measures a figure. The first round is only a warm-up, and isn't counted. */
export async function measure({ prepare, rounds }: Figure): Promise<Result> {
  const { ours, bare, end } = await prepare()
  try {
    const times: { ours: number; bare: number }[] = []
    for (let round = 0; round <= rounds; round++) times.push({ bare: await bare(), ours: await ours() })
    const counted = times.slice(1)
    const [own, plain] = [median(counted.map(time => time.ours)), median(counted.map(time => time.bare))]
    return { ours: own, bare: plain, ratio: own / plain }
  } finally {
    await end()
  }
}

function median(values: readonly number[]): number {
  const sorted = values.toSorted((a, b) => a - b)
  const middle = sorted.length / 2
  return ((sorted[Math.ceil(middle) - 1] ?? 0) + (sorted[Math.floor(middle)] ?? 0)) / 2
}

/** How many milliseconds some work takes. */
export async function timed(work: () => Promise<unknown>): Promise<number> {
  const start = performance.now()
  await work()
  return performance.now() - start
}
