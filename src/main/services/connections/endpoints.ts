import { randomUUID } from 'node:crypto'
import type { McpEndpoint } from '../../../contract/index.ts'
import { db, flag, table, value, writeWhenRoom } from '../../frame/storage/index.ts'

const endpoints = table<McpEndpoint>('platform_mcp_endpoints', {
  id: value(),
  credentialId: value(),
  productId: value(),
  mcpServerUrl: value(),
  mcpVerified: flag(),
  mcpVerifiedAt: value(),
  toolCount: value(),
  mcpTierConfirmed: value(),
})

const OF_PRODUCT = 'WHERE credential_id = ? AND product_id = ?'

export function getMcpEndpoint(credentialId: string, productId: string): McpEndpoint | null {
  return endpoints.first(OF_PRODUCT, [credentialId, productId])
}

export function getMcpEndpointsForCredential(credentialId: string): McpEndpoint[] {
  return endpoints.all('WHERE credential_id = ? ORDER BY product_id', [credentialId])
}

/**
 * Adds or changes an endpoint. The time of the last successful check and the last known number of tools are kept. No
 * secret may be in the address, which can be empty.
 */
export function upsertMcpEndpoint(
  credentialId: string,
  productId: string,
  mcpServerUrl: string,
  verified: boolean,
  toolCount?: number | null,
): McpEndpoint {
  const verifiedAt = verified ? new Date().toISOString() : null
  db.run(
    `INSERT INTO platform_mcp_endpoints
       (id, credential_id, product_id, mcp_server_url, mcp_verified, mcp_verified_at, tool_count)
     VALUES (?, ?, ?, ?, ?, ?, ?)
     ON CONFLICT (credential_id, product_id) DO UPDATE SET
       mcp_server_url = excluded.mcp_server_url,
       mcp_verified = excluded.mcp_verified,
       mcp_verified_at = coalesce(excluded.mcp_verified_at, mcp_verified_at),
       tool_count = coalesce(excluded.tool_count, tool_count)`,
    [randomUUID(), credentialId, productId, mcpServerUrl, verified, verifiedAt, toolCount ?? null],
  )
  return getMcpEndpoint(credentialId, productId) as McpEndpoint
}

/** Stores that a connection’s own server has done something, though nobody has verified it. */
export function noteUsed(credentialId: string, productId: string): void {
  if (getMcpEndpoint(credentialId, productId)?.mcpVerifiedAt) return
  // On a full disk, or if its connection was removed meanwhile, what it has done counts all the same.
  writeWhenRoom(`the use of ${productId} in ${credentialId}`, () =>
    db.run(
      `INSERT INTO platform_mcp_endpoints (id, credential_id, product_id, mcp_server_url, mcp_verified_at)
       SELECT ?, id, platform_id, '', ? FROM platform_credentials WHERE id = ? AND platform_id = ?
       ON CONFLICT (credential_id, product_id) DO UPDATE SET mcp_verified_at = excluded.mcp_verified_at`,
      [randomUUID(), new Date().toISOString(), credentialId, productId],
    ),
  )
}

/** Stores how a product is reached: "rest_only" if the service has refused MCP, and its REST interface has answered. */
export function setMcpTierConfirmed(credentialId: string, productId: string, tier: string): void {
  db.run(`UPDATE platform_mcp_endpoints SET mcp_tier_confirmed = ? ${OF_PRODUCT}`, [
    tier,
    credentialId,
    productId,
  ])
}

export function removeMcpEndpoint(credentialId: string, productId: string): void {
  db.run(`DELETE FROM platform_mcp_endpoints ${OF_PRODUCT}`, [credentialId, productId])
}
