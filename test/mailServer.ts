import type { TrustMode } from '../src/contract/index.ts'
import type { App } from './app.ts'
import { hire } from './hire.ts'
import { startMcp, type Tool } from './services/mcp.ts'

/** Connects an MCP server for mails, and hires Mira, who has a model of OpenAI. `inMail` is a step with one of its tools. */
export async function connectMail(app: App, trust: TrustMode, tools: readonly Tool[]) {
  const server = await startMcp(tools)
  server.now.admits = 'anybody'
  const first = await app.window()
  await first.page.evaluate(() =>
    window.tavik.providers.add(
      { vendor: 'openai', name: 'OpenAI', type: 'cloud', defaultModel: '', enabled: true },
      'key',
    ),
  )
  await hire(first, { Mira: trust })
  const main = await app.window()
  const platformCredentialId = await main.page.evaluate(async mcpServerUrl => {
    const names = { platformId: 'custom_mcp', platformName: 'Mail', platformIcon: '', alias: 'Our mail' }
    const basis = { workspaceId: 'ws-default', category: 'productivity', authType: 'mcp', ...names } as const
    const added = await window.tavik.platforms.add({ ...basis, mcpServerUrl })
    return added.success ? added.credential.id : added.error
  }, server.address)
  const inMail = (capabilityId: string) =>
    ({
      agent: 'Mira',
      outputType: 'PlatformAction',
      stepConfig: { platformId: 'custom_mcp', platformCredentialId, capabilityId },
    }) as const
  return { main, server, inMail }
}
