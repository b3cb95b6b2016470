import type { AgentRequests } from './agents.ts'
import type { AiRequests } from './ai.ts'
import type { AppPushes, AppRequests } from './app.ts'
import type { ApprovalsPushes, ApprovalsRequests } from './approvals.ts'
import type { AppsRequests } from './apps.ts'
import type { AuthRequests } from './auth.ts'
import type { BootPushes, BootRequests } from './boot.ts'
import type { ChiefPushes, ChiefRequests } from './chief.ts'
import type { ComputerUsePushes, ComputerUseReports, ComputerUseRequests } from './computerUse.ts'
import type { ControlPushes, ControlRequests } from './control.ts'
import type { EducationPushes, EducationRequests } from './education.ts'
import type { GovernanceRequests } from './governance.ts'
import type { HrRequests } from './hr.ts'
import type { MeetingPushes, MeetingReports, MeetingRequests } from './meeting.ts'
import type { MemoryRequests } from './memory.ts'
import type { OnboardingRequests } from './onboarding.ts'
import type { OrganisationRequests } from './organisation.ts'
import type { OverlayPushes, OverlayReports, OverlayRequests } from './overlay.ts'
import type { PlatformPushes, PlatformRequests } from './platforms.ts'
import type { PlayerPushes, PlayerReports, PlayerRequests } from './player.ts'
import type { ProviderPushes, ProviderReports, ProviderRequests } from './providers.ts'
import type { QuestionReports, QuestionRequests } from './questions.ts'
import type { SkillsRequests } from './skills.ts'
import type { SystemRequests } from './system.ts'
import type { TaskPushes, TaskRequests } from './tasks.ts'
import type { TerminalRequests } from './terminal.ts'
import type { UpdatePushes, UpdateReports, UpdateRequests } from './update.ts'
import type { VaultRequests } from './vault.ts'
import type { VoicePushes, VoiceReports, VoiceRequests } from './voice.ts'
import type { WindowPushes, WindowRequests } from './window.ts'
import type { WorkflowPushes, WorkflowRequests } from './workflows.ts'
import type { WorkspacePushes, WorkspaceRequests } from './workspace.ts'

/** All request channels. A page asks, and the main process answers once. */
export interface Requests
  extends AgentRequests,
    AiRequests,
    AppRequests,
    ApprovalsRequests,
    AppsRequests,
    AuthRequests,
    BootRequests,
    ChiefRequests,
    ComputerUseRequests,
    ControlRequests,
    EducationRequests,
    GovernanceRequests,
    HrRequests,
    MeetingRequests,
    MemoryRequests,
    OnboardingRequests,
    OrganisationRequests,
    OverlayRequests,
    PlatformRequests,
    PlayerRequests,
    ProviderRequests,
    QuestionRequests,
    SkillsRequests,
    SystemRequests,
    TaskRequests,
    TerminalRequests,
    UpdateRequests,
    VaultRequests,
    VoiceRequests,
    WindowRequests,
    WorkflowRequests,
    WorkspaceRequests {}

/** All channels on which pages report something without an answer. */
export interface Reports
  extends ComputerUseReports,
    MeetingReports,
    OverlayReports,
    PlayerReports,
    ProviderReports,
    QuestionReports,
    UpdateReports,
    VoiceReports {
  /** Confirms a message that has asked for it, after the page's callback has returned. */
  'renderer:ack': (nonce: string) => void
}

/** All channels on which the main process sends something to pages. */
export interface Pushes
  extends AppPushes,
    ApprovalsPushes,
    BootPushes,
    ChiefPushes,
    ComputerUsePushes,
    ControlPushes,
    EducationPushes,
    MeetingPushes,
    OverlayPushes,
    PlatformPushes,
    PlayerPushes,
    ProviderPushes,
    TaskPushes,
    UpdatePushes,
    VoicePushes,
    WindowPushes,
    WorkflowPushes,
    WorkspacePushes {}

export type * from './agents.ts'
export type * from './ai.ts'
export type * from './app.ts'
export type * from './approvals.ts'
export type * from './apps.ts'
export type * from './auth.ts'
export type * from './boot.ts'
export type * from './chief.ts'
export type * from './computerUse.ts'
export type * from './control.ts'
export type * from './education.ts'
export type * from './governance.ts'
export type * from './hr.ts'
export type * from './meeting.ts'
export type * from './memory.ts'
export type * from './onboarding.ts'
export type * from './organisation.ts'
export type * from './overlay.ts'
export type * from './platforms.ts'
export type * from './player.ts'
export type * from './providers.ts'
export type * from './questions.ts'
export type * from './results.ts'
export type * from './skills.ts'
export type * from './system.ts'
export type * from './tasks.ts'
export type * from './terminal.ts'
export type * from './texts.ts'
export type * from './update.ts'
export type * from './vault.ts'
export type * from './vendors.ts'
export type * from './voice.ts'
export type * from './window.ts'
export type * from './workflows.ts'
export type * from './workspace.ts'
