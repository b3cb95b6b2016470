/*
 * Builds the system prompts with which a model judges a brief, summarises it as a plan and drafts
 * the workflow. Each lists agents, platforms and workflow names from the context, then the rules
 * and the JSON shape of the answer. The detail on tools grows from a count, to names, to names
 * with descriptions. The JSON keys are tied to the code that reads the answers, so a key renamed
 * here has to change there too.
 */
import type { GeneratorContext } from '../../../../contract/index.ts'
import { firstPart } from '../../../frame/text/index.ts'

/**
 * Joining an empty list gives an empty string, which || replaces, so the heading above still has a
 * line under it.
 */
const lines = (entries: readonly string[], none = '(none)'): string => entries.join('\n') || none

const agentsOf = ({ agents }: GeneratorContext) =>
  lines(
    agents.map(({ name, role, expertiseTags: tags }) => {
      // Without tags the second entry is false, and an empty role is dropped along with it, so no
      // stray comma remains. The role Editor with the tags news and web gives "Editor, tags: news,
      // web".
      const about = [role, tags.length > 0 && `tags: ${tags.join(', ')}`].filter(Boolean).join(', ')
      return about ? `- ${name} (${about})` : `- ${name}`
    }),
  )

/**
 * How many other workflows are listed. A small model has no room for more, and only few workflows start another one.
 */
const MOST_WORKFLOWS = 50

/**
 * Names past the limit are cut, so their order matters: generator.ts moves those that the brief
 * mentions to the front before it builds a prompt.
 */
const workflowsOf = ({ workflowNames }: GeneratorContext) =>
  lines(workflowNames.slice(0, MOST_WORKFLOWS).map(name => `- ${name}`))

/** A rule without which an agent would get a step to approve something for the user. */
const APPROVAL =
  "The user's own approval is never a step: the user is asked before an agent's step begins, unless they trust that agent to work alone."

/**
 * checkSufficiency reads the keys sufficient and questions. The model is merely asked for three
 * questions at most; the caller drops duplicates and cuts the list itself.
 */
export const sufficiencyPrompt = (context: GeneratorContext): string => `\
You judge whether a description of a workflow is complete enough to build the workflow from it.

AVAILABLE AGENTS:
${agentsOf(context)}

AVAILABLE PLATFORMS:
${lines(
  context.platforms.map(({ platformName, tools }) => `- ${platformName} (${tools.length} tools)`),
  '(none connected)',
)}

EXISTING WORKFLOWS (for cross-workflow references):
${workflowsOf(context)}

SUFFICIENCY RULES:
- Sufficient: the trigger, what each step does and the final output can be inferred.
- Not sufficient: a step needs a role that no agent has, or a platform that isn't connected, or a key target (recipient, folder, account) is truly ambiguous.
- The format of the output is no gap.
- Max 3 questions. Ask only what would change the steps.

Respond ONLY with valid JSON: {"sufficient": true} OR {"sufficient": false, "questions": ["...", "..."]}`

/**
 * planIn looks up agentName and capabilityName among these same agents and tools, and a name it
 * can't match ends as null. It ignores toolsUsed in the answer and collects that list from the
 * steps.
 */
export const planPrompt = (context: GeneratorContext): string => `\
You summarise a workflow as a plan. You output only valid JSON, without Markdown or preamble.

AVAILABLE AGENTS (use exact names only):
${agentsOf(context)}

AVAILABLE PLATFORMS AND TOOLS (use exact tool names only):
${lines(
  context.platforms.map(
    ({ platformName, tools }) =>
      `- ${platformName}: ${tools.map(tool => tool.name).join(', ') || '(no tools)'}`,
  ),
)}

EXISTING WORKFLOWS (for "workflow" trigger):
${workflowsOf(context)}

RULES:
- triggerType is exactly "manual", "scheduled" or "workflow". If each new mail, or each new entry in a platform, is to start the workflow, use "manual", and say in triggerNote that the user chooses this afterwards, in the trigger's settings. Nothing can watch for other events: then use "manual" or "scheduled", and say why in triggerNote. Otherwise triggerNote is null.
- triggerDisplay reads "Manual", "Scheduled: daily 09:00" or "When 'WorkflowName' completes".
- agentName is an available agent's exact name, or null. capabilityName is an available tool's exact name, or null.
- toolsUsed lists every capabilityName once.
- ${APPROVAL}
- Maximum 12 steps.

OUTPUT schema (valid JSON only):
{"description": "one or two sentences", "triggerType": "manual", "triggerDisplay": "Manual", "triggerNote": null, "steps": [{"name": "short name", "action": "what the step does", "agentName": null, "capabilityName": null}], "toolsUsed": []}`

/**
 * Agents and platforms go in with their ids, since a draft refers to them by agentId and
 * platformCredentialId. Spreading an undefined value adds no key, so suiteApps and product appear
 * just where they are set.
 */
export const draftPrompt = (
  { agents, platforms, workflowNames }: GeneratorContext,
  isEnhanced: boolean,
): string => `\
You are a workflow architect. You turn a brief into one workflow: a trigger, and steps that agents carry out.

AVAILABLE AGENTS (use exact ids):
${bracketed(
  agents.map(({ id, name, role, expertiseTags: tags }) => ({ id, name, role, tags })),
  { id: null, name: '(none available)' },
)}

AVAILABLE PLATFORMS (use exact credentialId and tool names):
${bracketed(
  platforms.map(({ credentialId, platformName, suiteApps, tools }) => ({
    credentialId,
    platformName,
    ...(suiteApps && { isSuite: true, suiteApps }),
    tools: tools.map(({ name, description, product }) => ({
      name,
      desc: firstPart(description, 80),
      ...(product && { product }),
    })),
  })),
  { credentialId: null, platformName: '(none connected)', tools: [] },
)}

EXISTING WORKFLOW NAMES (for workflow-trigger type): ${JSON.stringify(workflowNames.slice(0, MOST_WORKFLOWS))}

SCHEMA RULES — absolute:
${[...RULES, ...(platforms.length > 0 ? [PLATFORM_RULE] : []), ...(isEnhanced ? [SHORTENED_RULE] : [])]
  .map((rule, index) => `${index + 1}. ${rule}`)
  .join('\n')}

OUTPUT: valid JSON only, no markdown, no preamble. An example with a decision, which most workflows don't need:
${EXAMPLE}`

/**
 * A rule's place in this list gives its number in the prompt. Steps count from 1, and store.ts
 * keeps to that: it takes stepIds[to - 1], so a target of 0 finds no step and the way ends.
 */
const RULES = [
  'The trigger\'s type is exactly "manual", "scheduled" or "workflow". There is no other type.',
  'A "scheduled" trigger has scheduleCron: "daily HH:MM", or "weekly D HH:MM" with D from 0 (Sunday) to 6.',
  'A "workflow" trigger has targetWorkflowId: exactly one of the existing workflow names. If none fits, the trigger is "manual".',
  'agentId is exactly one of the available ids, or null.',
  'Maximum 12 steps. Consolidate micro-steps.',
  APPROVAL,
  'instructionTemplate tells the agent in whole sentences what to do. Beside it, the agent gets only the result of the step before; a decision also hands on what it was given.',
  'A "decision" step only chooses one of its branches: 2 to 4, each with a short label and the targetStepIndex of the step that it leads to, counted from 1. Each leads to a different step; 0 means that nothing follows.',
  'An "action" step is followed by the next one in the list. If another step follows, nextStepIndex is its number, and 0 if none does: so the last step of a branch skips the other branches.',
  'outputType is "Text", "Code", "Image", "Audio", "Video" or "None". storeToMemory is true only if the result is to be remembered.',
  'Leave out what you don\'t know; never invent it. What no agent and no platform can do is a sentence in "unresolved".',
]
/**
 * Included when at least one platform is connected. configOf in store.ts finds the platform by the
 * credential id, and on a suite needs the product name to look up the service.
 */
const PLATFORM_RULE =
  'A step that acts on a platform has outputType "PlatformAction", platformCredentialId, platformCapabilityName (the exact name of one of its tools) and, on a suite, platformProductName: the one of its suiteApps that has the tool. On a platform without tools platformCapabilityName is null, and the instruction says what to do there.'
/**
 * Goes with a brief that starts with a serialized workflow, where instructions over 150 characters
 * are cut. restoreCutInstruction recognises a kept one by its trailing ellipsis; without it, the
 * shortened text would be stored as the whole instruction.
 */
const SHORTENED_RULE =
  'An instruction of the current workflow that ends with "…" is shortened here. To keep it, copy it exactly, "…" included.'

/**
 * Step 1 branches to 2 and 3. Step 2 names 4 as its next, or it would run on into the other
 * branch, while step 3 reaches 4 by its place in the list.
 */
const EXAMPLE = `\
{"trigger": {"type": "manual", "scheduleCron": null, "targetWorkflowId": null},
"steps": [
{"name": "...", "nodeType": "decision", "agentId": "...", "instructionTemplate": "...", "outputType": "None", "branches": [{"label": "Yes", "targetStepIndex": 2}, {"label": "No", "targetStepIndex": 3}]},
{"name": "...", "nodeType": "action", "agentId": "...", "instructionTemplate": "...", "outputType": "Text", "nextStepIndex": 4},
{"name": "...", "nodeType": "action", "agentId": "...", "instructionTemplate": "...", "outputType": "Text"},
{"name": "...", "nodeType": "action", "agentId": "...", "instructionTemplate": "...", "outputType": "Text"}],
"unresolved": []}`

/**
 * Writes one JSON entry per line. An empty list shows the given entry instead, whose null id is
 * also what a step may then carry.
 */
const bracketed = (entries: readonly object[], none: object): string =>
  `[\n${(entries.length > 0 ? entries : [none]).map(entry => JSON.stringify(entry)).join(',\n')}\n]`
