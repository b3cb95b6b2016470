import { ExplainedError } from '../errors/index.ts'
import { doWork, refuseWork } from './underWay.ts'

/** Why nothing else may be done with the whole workspace now. */
let refusal: string | undefined

/**
 * Work with the whole workspace: its backup, restore, move and deletion. `name` is what the user reads while it keeps
 * them from doing another, such as "A backup of the workspace". Where `losesOthers`, no other work of any kind can begin
 * meanwhile, since it would be lost.
 */
export async function doAlone<T>(name: string, run: () => Promise<T>, losesOthers = false): Promise<T> {
  expectAlone()
  const own = `${name} is under way. Try again once it has ended.`
  refusal = own
  try {
    return await doWork({ name }, () => {
      if (losesOthers) refuseWork(own)
      return run()
    })
  } finally {
    if (refusal === own) {
      refusal = undefined
      refuseWork(undefined)
    }
  }
}

/** Fails while such work is under way, or waits for the next start. */
export function expectAlone(): void {
  if (refusal) throw new ExplainedError(refusal)
}

/** Another workspace opens with the next start. Until then, nothing else can be done with the whole of this one. */
export function awaitRestart(what: string): void {
  refusal = `${what} opens with the next start. Restart DuvevOV first.`
}

/** As `awaitRestart`, where whatever is done until then would be lost: nothing can begin any more. */
export function standStill(what: string): void {
  awaitRestart(what)
  refuseWork(refusal)
}
