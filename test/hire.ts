import type { TrustMode } from '../src/contract/index.ts'
import type { AppWindow } from './window.ts'

/** Hires agents with the given trust, and adds a local model for them. Those that exist already are left alone. */
export const hire = (main: AppWindow, trust: Readonly<Record<string, TrustMode>>) =>
  main.page.evaluate(async modes => {
    const { agents, providers } = window.tavik
    const workspaceId = 'ws-default'
    const local = {
      vendor: 'ollama',
      name: 'Ollama',
      type: 'local',
      defaultModel: '',
      enabled: true,
    } as const
    if ((await providers.list()).length === 0) await providers.add(local, '')
    const hired = await agents.list(workspaceId)
    for (const [name, mode] of Object.entries(modes)) {
      if (hired.some(agent => agent.name === name)) continue
      const { agent } = await agents.create({ workspaceId, name, icon: '', color: '#4A9EFF' })
      await agents.setTrustMode({ agentId: agent.id, mode })
    }
    location.reload()
  }, trust)
