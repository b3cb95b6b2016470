/*
 * Creates the two built-in agents, whose tokens per task and privileged role are set here and not
 * by the caller. Both spread the shared fields first and hand the whole record to `addAgent`. The
 * chief alone also gets files, and takes its tone from the caller, where the HR agent's is fixed.
 */
import type { Agent } from '../../../contract/index.ts'
import { DEFAULT_WS_ID, db } from '../../frame/storage/index.ts'
import { defaultAIPerms } from './defaults.ts'
import { scaffoldChiefFiles } from './scaffold.ts'
import { addAgent } from './store.ts'

/** Their prompts are put together for each turn, so none is stored. */
const COMMON = {
  workspaceId: DEFAULT_WS_ID,
  appPermissions: [],
  webPlatformPermissions: [],
  systemPrompt: '',
} as const

export function createChiefAgent(name: string, personality: string): Agent {
  return db.transaction(() => {
    // The record comes first because the files need its id. Both steps share one transaction, so
    // that an error while the files are made doesn't leave a chief without them.
    const chief = addAgent({
      ...COMMON,
      name,
      icon: '⬡',
      color: '#7c6af7',
      role: {
        jobTitle: 'Chief',
        department: 'custom',
        primaryResponsibility:
          'Apex orchestrator with awareness of all agent activity and governance substrate.',
        expertiseTags: ['governance', 'trust', 'synthesis', 'workspace-awareness'],
      },
      profile: { tone: personality, outputFormat: 'prose', workStyle: 'conversational' },
      aiPermissions: { ...defaultAIPerms(), maxTokensPerTask: 4000 },
      privilegedRoles: ['chief'],
    })
    scaffoldChiefFiles(chief.id, name)
    return chief
  })
}

export function createHrAgent(name: string): Agent {
  return addAgent({
    ...COMMON,
    name,
    icon: '◈',
    color: '#f59e0b',
    role: {
      jobTitle: 'HR Agent',
      department: 'custom',
      primaryResponsibility: 'Agent folder health, provisioning proposals, and weekly performance reports.',
      expertiseTags: ['health-checks', 'provisioning', 'performance', 'compliance'],
    },
    profile: { tone: 'professional', outputFormat: 'prose', workStyle: 'systematic' },
    aiPermissions: { ...defaultAIPerms(), maxTokensPerTask: 3000 },
    privilegedRoles: ['hr'],
  })
}
