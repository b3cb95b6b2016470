import { agentFiles, agentMemory, agents, anomalyFlags } from './agents.ts'
import { ai, trackB } from './ai.ts'
import { app, events, prefs } from './app.ts'
import { approvals } from './approvals.ts'
import { apps } from './apps.ts'
import { auth, profile } from './auth.ts'
import { boot } from './boot.ts'
import { chief, ui } from './chief.ts'
import { computerUse } from './computerUse.ts'
import { control } from './control.ts'
import { education } from './education.ts'
import { governance } from './governance.ts'
import { hr } from './hr.ts'
import { meeting } from './meeting.ts'
import type { Installed } from './members.ts'
import { memory, memoryManager, memoryVault } from './memory.ts'
import { onboarding } from './onboarding.ts'
import { clients, context, projects } from './organisation.ts'
import { overlay } from './overlay.ts'
import { platforms } from './platforms.ts'
import { player } from './player.ts'
import { dashboard, providers, webSearch } from './providers.ts'
import { skillsLib } from './skills.ts'
import { system } from './system.ts'
import { onTaskStream, onThinkingStream, tasks } from './tasks.ts'
import { terminal } from './terminal.ts'
import { update } from './update.ts'
import { vault } from './vault.ts'
import { conversation, voice, wake } from './voice.ts'
import { window } from './window.ts'
import { workflows } from './workflows.ts'
import { workspace, workspaceFs, workspaces } from './workspace.ts'

/** What the main window's and the cockpit's pages receive as `window.tavik`. */
export const page = {
  window,
  workspace,
  auth,
  agents,
  tasks,
  memory,
  events,
  providers,
  dashboard,
  ai,
  apps,
  platforms,
  profile,
  wake,
  meeting,
  webSearch,
  workspaceFs,
  clients,
  projects,
  context,
  memoryVault,
  memoryManager,
  workflows,
  trackB,
  system,
  app,
  prefs,
  agentFiles,
  anomalyFlags,
  agentMemory,
  governance,
  chief,
  player,
  ui,
  hr,
  vault,
  overlay,
  onboarding,
  boot,
  workspaces,
  voice,
  conversation,
  terminal,
  skillsLib,
  approvals,
  education,
  computerUse,
  control,
  update,
  onTaskStream,
  onThinkingStream,
}

export type Bridge = Installed<typeof page> & {
  readonly platform: string
  on(channel: string, callback: (...values: unknown[]) => void): void
  off(channel: string, callback: (...values: unknown[]) => void): void
}
