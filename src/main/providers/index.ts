import { db } from '../storage/index.ts'

/** How many model providers are configured, and how many of them are in use. */
export function countProviders(): { all: number; enabled: number } {
  const row = db.get<{ all: number; enabled: number }>(
    'SELECT count(*) AS "all", count(*) FILTER (WHERE enabled = 1) AS enabled FROM provider_configs',
  )
  return row ?? { all: 0, enabled: 0 }
}
