/*
 * Makes the tables for model providers and connected services, and carries older rows over into
 * them. Providers get a rank when that column is new, and a credential that was verified gets an
 * endpoint of its own if it has none. Both steps read columns added just before, so the order in
 * `prepareConnectionTables` matters.
 */
import { randomUUID } from 'node:crypto'
import { address } from '../../addresses/index.ts'
import { db } from '../db.ts'
import { addColumns } from './columns.ts'

/** Model providers and connected services. */
export function prepareConnectionTables(): void {
  // An endpoint goes with its credential as long as foreign keys are checked, and a credential has
  // at most one for each product.
  db.exec(`
    CREATE TABLE IF NOT EXISTS provider_configs (
      id TEXT PRIMARY KEY,
      vendor TEXT NOT NULL,
      name TEXT NOT NULL,
      type TEXT NOT NULL DEFAULT 'cloud',
      base_url TEXT,
      default_model TEXT NOT NULL DEFAULT '',
      enabled INTEGER NOT NULL DEFAULT 1,
      created_at TEXT NOT NULL,
      updated_at TEXT NOT NULL
    );
    CREATE TABLE IF NOT EXISTS platform_credentials (
      id TEXT PRIMARY KEY,
      workspace_id TEXT NOT NULL REFERENCES workspaces (id),
      platform_id TEXT NOT NULL,
      platform_name TEXT NOT NULL,
      platform_icon TEXT NOT NULL DEFAULT '🔗',
      category TEXT NOT NULL DEFAULT 'custom',
      auth_type TEXT NOT NULL,
      alias TEXT NOT NULL,
      mcp_server_url TEXT,
      custom_base_url TEXT,
      has_credentials INTEGER NOT NULL DEFAULT 0,
      is_valid INTEGER,
      created_at TEXT NOT NULL,
      last_tested_at TEXT
    );
    CREATE TABLE IF NOT EXISTS platform_mcp_endpoints (
      id TEXT PRIMARY KEY,
      credential_id TEXT NOT NULL REFERENCES platform_credentials (id) ON DELETE CASCADE,
      product_id TEXT NOT NULL,
      mcp_server_url TEXT NOT NULL,
      mcp_verified INTEGER NOT NULL DEFAULT 0,
      mcp_verified_at TEXT,
      tool_count INTEGER,
      UNIQUE (credential_id, product_id)
    );
    CREATE INDEX IF NOT EXISTS idx_mcp_endpoints_cred ON platform_mcp_endpoints (credential_id);
  `)

  addColumns('platform_credentials', { mcp_verified: 'INTEGER NOT NULL DEFAULT 0', mcp_verified_at: 'TEXT' })
  addColumns('platform_mcp_endpoints', { mcp_tier_confirmed: "TEXT NOT NULL DEFAULT 'unknown'" })
  const added = addColumns('provider_configs', { rank: 'INTEGER NOT NULL DEFAULT 0' })
  // Only when the column has just been added. At every start, this would overwrite ranks given
  // since.
  if (added.includes('rank')) rankByAge()
  addVerifiedEndpoints()
}

function rankByAge(): void {
  // Counts the older providers, ten for each: three of them get 0, 10 and 20, the oldest first.
  // The id decides between equal times, so no two share a rank.
  db.run(`
    UPDATE provider_configs SET rank = 10 * (
      SELECT count(*) FROM provider_configs AS older
      WHERE (older.created_at, older.id) < (provider_configs.created_at, provider_configs.id)
    )
  `)
}

/**
 * Named like the columns, since the rows are used as the query returns them.
 */
interface VerifiedCredential {
  readonly id: string
  readonly platform_id: string
  readonly mcp_server_url: string | null
  readonly mcp_verified_at: string | null
}

function addVerifiedEndpoints(): void {
  // The endpoint sought has the platform's own id as its product. Once it is added, the credential
  // no longer turns up here, so repeated starts add nothing twice.
  const withoutEndpoint = db.all<VerifiedCredential>(`
    SELECT id, platform_id, mcp_server_url, mcp_verified_at FROM platform_credentials AS credential
    WHERE mcp_verified = 1 AND NOT EXISTS (
      SELECT 1 FROM platform_mcp_endpoints
      WHERE credential_id = credential.id AND product_id = credential.platform_id
    )
  `)
  for (const { id, platform_id, mcp_server_url, mcp_verified_at } of withoutEndpoint) {
    // The credential's own address goes first. A platform that has neither is skipped, and looked
    // at again at the next start.
    const url = mcp_server_url ?? hostedServer(platform_id)
    if (!url) continue
    db.run(
      `INSERT INTO platform_mcp_endpoints (id, credential_id, product_id, mcp_server_url, mcp_verified, mcp_verified_at)
       VALUES (?, ?, ?, ?, 1, ?)`,
      [randomUUID(), id, platform_id, url, mcp_verified_at],
    )
  }
}

function hostedServer(platformId: string): string | null {
  switch (platformId) {
    case 'github':
      return address('mcp-github')
    case 'google_drive':
      return address('mcp-google-drive')
    case 'slack':
      return address('mcp-slack')
    case 'notion':
      return address('mcp-notion')
    // For other platforms no address is known here, so only one kept with the credential can help.
    default:
      return null
  }
}
