/*
 * Gets accounts for agents in outside directories, in steps that each wait for the user.
 * proposeProvision files a policy finding until one has been acknowledged, and after that a
 * finding per account. executeProvision checks that both are acknowledged, then hands the stored
 * proposal and a credential to the handler of its platform. The findings are the only state
 * between the steps, so what is created comes from the approved proposal and not from the later
 * call.
 */
import { randomBytes } from 'node:crypto'
import type { ProvisionProposal, ProvisionProposalAnswer, SuccessResult } from '../../../contract/index.ts'
import { address } from '../../frame/addresses/index.ts'
import { ExplainedError, hideSecret } from '../../frame/errors/index.ts'
import { sendRequest } from '../../frame/http/index.ts'
import { DEFAULT_WS_ID } from '../../frame/storage/index.ts'
import { insertFinding, listFindings } from '../../records/governance/index.ts'

type ProvisionResult = SuccessResult<{ platformUserId: string }>
type Identity = Pick<ProvisionProposal, 'email' | 'firstName' | 'lastName'>

interface Credential {
  readonly token: string
}

/** Added to a password, since a directory may ask for a character of each kind. */
const EACH_KIND = 'Ah7!'

/**
 * The Record type demands a handler for each platform in the contract, and the keys also serve as
 * the default list in a policy proposal.
 */
const HANDLERS: Readonly<
  Record<
    ProvisionProposal['platform'],
    (credential: Credential, identity: Identity) => Promise<ProvisionResult>
  >
> = {
  gws: gwsHandler,
  m365: notYet('m365'),
  zoho: notYet('zoho'),
}

const POLICY = [
  '**Proposed provisioning policy**',
  '',
  'HR Agent is requesting permission to provision agent identities in tenant accounts you administer.',
  '',
  '**What this enables:**',
  '- Adding agent service accounts inside your GWS, M365, or Zoho tenants',
  '- Each action requires explicit per-action approval — this policy never becomes auto-approved',
  '',
  '**What this does NOT enable:**',
  '- Modifying existing user accounts',
  '- Deleting identities',
  '- Accessing data in those accounts',
  '',
  'Ratify this policy (acknowledge it in Settings → Governance) to enable provisioning proposals.',
]

/** Asks the user for an account. If accounts aren't allowed at all yet, it asks for that permission first. */
export function proposeProvision(proposal: ProvisionProposal): ProvisionProposalAnswer {
  if (!isAllowed()) {
    // Only the platforms are kept from this request, so the account has to be proposed again once
    // the policy is ratified.
    const { platforms = Object.keys(HANDLERS) } = proposal
    const title = 'Provisioning policy proposal: admin identity management'
    file('provisioning_policy', title, { platforms }, POLICY)
    return { proposed: true, awaitingPolicyRatification: true }
  }
  const { platform, identityName, email, firstName, lastName, costNote } = proposal
  const { id: findingId } = file(
    'hr_provision_proposal',
    `Provisioning proposal: ${identityName} on ${platform}`,
    { ...proposal },
    [
      `**Platform:** ${platform}`,
      `**Identity:** ${identityName} (${email})`,
      `**Name:** ${firstName} ${lastName}`,
      ...(costNote ? [`**Cost note:** ${costNote}`] : []),
      '> This proposal requires explicit per-action approval before any admin API call is made.',
      "> To execute: call hr:executeProvision with this finding's ID and a valid credential.",
      '> Per-action approval is NEVER auto-approved regardless of trust accumulated elsewhere.',
    ],
  )
  return { proposed: true, awaitingPerActionApproval: true, findingId }
}

/** Creates the account that the user has approved. */
export async function executeProvision(findingId: string, credential: Credential): Promise<ProvisionResult> {
  // Checked again here, since an approved proposal alone doesn't show that the policy is still
  // acknowledged.
  if (!isAllowed()) {
    throw new ExplainedError('No ratified provisioning policy found — propose a policy first')
  }
  // An open proposal, a finding of another kind and an unknown ID all end in the same error below.
  const approved = listFindings(DEFAULT_WS_ID, { kind: 'hr_provision_proposal', status: 'acknowledged' })
  const finding = approved.find(({ id }) => id === findingId)
  if (!finding) throw new ExplainedError(`Provision finding ${findingId} not found or not yet approved`)
  // The cast checks nothing. It relies on proposeProvision having copied the whole proposal into
  // the finding.
  const proposal = finding.contentStructured as unknown as ProvisionProposal
  return HANDLERS[proposal.platform](credential, proposal)
}

const isAllowed = () =>
  listFindings(DEFAULT_WS_ID, { kind: 'provisioning_policy', status: 'acknowledged' }).length > 0

const file = (
  kind: string,
  title: string,
  contentStructured: Readonly<Record<string, unknown>>,
  lines: readonly string[],
) =>
  insertFinding({
    workspaceId: DEFAULT_WS_ID,
    producer: 'hr',
    kind,
    title,
    contentStructured,
    contentMd: lines.join('\n'),
    immutable: false,
    status: 'open',
  })

/**
 * Refusals by the directory come back as a result with success false, while whatever sendRequest
 * throws passes through. The password has 20 characters: 12 random bytes give 16 in base64, and
 * EACH_KIND adds 4.
 */
async function gwsHandler({ token }: Credential, identity: Identity): Promise<ProvisionResult> {
  hideSecret(token)
  const answer = await sendRequest(`${address('google-admin')}/admin/directory/v1/users`, {
    service: 'Google Workspace',
    headers: { authorization: `Bearer ${token}` },
    json: {
      primaryEmail: identity.email,
      name: { givenName: identity.firstName, familyName: identity.lastName },
      // Nobody learns this password: the administrator sets another one for the first sign-in.
      password: randomBytes(12).toString('base64') + EACH_KIND,
      changePasswordAtNextLogin: true,
    },
  })
  if (answer.ok) {
    const { id } = (await answer.json()) as { id: string }
    return { success: true, platformUserId: id }
  }
  // If the body can't be read, the status is still reported, with nothing after it.
  const text = await answer.text().catch(() => '')
  return { success: false, error: `GWS API error: ${answer.status} ${text}` }
}

/**
 * The error comes when the handler runs, not when HANDLERS is built, so such a platform can be
 * proposed but not carried out.
 */
function notYet(platform: string) {
  return async (): Promise<ProvisionResult> => {
    throw new ExplainedError(`not yet implemented for platform: ${platform}`)
  }
}
