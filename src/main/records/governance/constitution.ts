import { ALWAYS_ASKED } from '../../../contract/governance.ts'

export interface ConstitutionGuarantee {
  /** Never changes, since refusals and people quote it. */
  readonly id: number
  readonly title: string
  readonly description: string
}

/** What no policy, agent or earned trust can change. */
export const CONSTITUTION_GUARANTEES: readonly ConstitutionGuarantee[] = [
  {
    id: 1,
    title: 'Destructive actions always surface to the human',
    description:
      'Delete, overwrite, and bulk-modify operations on real external platforms always present a confirmation dialog to the user, regardless of orchestrating agent, trust level, or policy. No policy may grant auto-approval for this category.',
  },
  {
    id: 2,
    title: 'Financial transactions always surface to the human',
    description:
      'Payments, banking operations, and any action that transfers money or financial assets always require human confirmation. Never auto-approvable, never policy-delegable. Banking sites, payment portals, and brokerage sites are also constitutionally excluded from the computer-use allowlist.',
  },
  {
    id: 3,
    title: 'Standalone public account creation is never automated',
    description:
      'Creating accounts on public platforms (Gmail, social media, etc.) on behalf of the user is never automated. HR may prepare credentials and profile content; the signup act is always performed by the human.',
  },
  {
    id: 4,
    title: 'All agent credentials are visible in the credential store',
    description:
      'Every credential provisioned by or for an agent lives in Settings → Connections, visible and revocable by the user at any time. No agent may hold credentials outside this store.',
  },
  {
    id: 5,
    title: 'Any policy is revocable at any time',
    description:
      'The user may revoke any ratified policy at any time with a sentence. Revocation takes effect immediately at the enforcement layer with no delay or confirmation step.',
  },
  {
    id: 6,
    title: 'Immutable reports cannot be modified after creation',
    description:
      "Records created with the immutable flag (e.g. HR's weekly reports on Chief) cannot be modified by any agent after creation. The storage layer provides no update path for immutable content.",
  },
  {
    id: 7,
    title: 'The system-agent kill switch is always reachable',
    description:
      'The control that pauses Chief and HR is available in Settings without going through any agent. No agent action or policy change may remove or disable this control.',
  },
  {
    id: 9,
    title: 'Agents may never execute privileged (sudo/root) commands',
    description:
      "No agent may invoke sudo, doas, su, or any other privilege-escalation mechanism. This prohibition is absolute: it cannot be granted by policy, by accumulated trust, by explicit user approval, or by any other mechanism. Rationale: an agent with root can modify the platform's own code, disable the enforcement layer, rewrite the Constitution, alter the audit log, and erase the evidence — it is the one grant that can dismantle the machinery designed to contain it. Every legitimate agent use case (ffmpeg, git, file operations, builds) requires zero root. When a task genuinely requires a privileged command, the agent must compose the command with a plain-English explanation of what it does and hand it to the user to run themselves. Preparation is permitted; privileged execution is not.",
  },
]

/** The guarantee behind each category that always asks the user, unless a policy refuses it. */
export const GATED_BY_GUARANTEE: ReadonlyMap<string, number> = new Map([
  [ALWAYS_ASKED, 1],
  ['financial_transaction', 2],
  ['public_account_creation', 3],
])

export const CONSTITUTIONALLY_GATED_CATEGORIES: readonly string[] = [...GATED_BY_GUARANTEE.keys()]

/** A category that is always refused, whatever the policies say. */
export const PRIVILEGED_EXECUTION = 'privileged_execution'

/** One section for each guarantee, which pages split at the lines that begin with "## ". */
export function renderConstitutionMarkdownPublic(): string {
  return [
    '# The DuvevOV Constitution',
    '',
    'These guarantees are enforced in the platform. No policy, agent, or accumulated trust can override them.',
    '',
    ...CONSTITUTION_GUARANTEES.flatMap(({ id, title, description }) => [
      `## Guarantee ${id} — ${title}`,
      '',
      description,
      '',
    ]),
  ].join('\n')
}
