/*
 * Picks the operations for a platform. Services with code here offer their own operations, joined
 * by further ones from the service's description; other platforms depend on the description alone.
 * If reading it fails, the former keep working with their own operations, while for the latter the
 * error reaches the caller.
 */
import { messageOf } from '../../../frame/errors/index.ts'
import type { KeyedService } from '../../../services/connections/index.ts'
import { readDescribedService } from './described.ts'
import { docs } from './docs.ts'
import { gmail } from './gmail.ts'
import { github, notion, stripe } from './keyed.ts'
import type { Service } from './operation.ts'
import { sheets } from './sheets.ts'

export { type Operation, type Prepared, type Service, Unclear } from './operation.ts'

const OWN: Readonly<Record<KeyedService, Service> & Record<string, Service>> = {
  gmail,
  google_docs: docs,
  google_sheets: sheets,
  github,
  notion,
  stripe,
}

/** What can be done in a service without its MCP server. Those without any interface here have no operations. */
export async function loadService(platformId: string, capabilityId?: string): Promise<Service> {
  // A plain lookup would also find inherited members, so a platformId such as “constructor” would
  // give something that is no service.
  const own = Object.hasOwn(OWN, platformId) ? OWN[platformId] : undefined
  if (!own) return readDescribedService(platformId, capabilityId)
  // The service's description isn't needed then.
  if (own.operations.some(({ name }) => name === capabilityId)) return own
  try {
    const { operations } = await readDescribedService(platformId, capabilityId)
    // Where both have an operation of the same name, the one written here stays.
    const others = operations.filter(({ name }) => !own.operations.some(known => known.name === name))
    return { ...own, operations: [...own.operations, ...others] }
  } catch (error) {
    console.warn(`[Acting] Only the usual actions of ${platformId} can be done now:`, messageOf(error))
    return own
  }
}
