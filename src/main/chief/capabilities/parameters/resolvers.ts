/*
 * Turns what a call says of a record into the id of exactly one record, or into an error that
 * helps to name it better. `RESOLVERS` holds a `find` and a `list` for each type of reference,
 * many of them built by `byName`, `waitingCard` or `oneThatWaits`, which hand the comparison to
 * `matchByIdOrName` or `matchByText`. The lists are built anew at each call from the records, and
 * give each row the words by which a user can tell it from others. Steps depend on the `workflow`
 * parameter, so that must be resolved before them.
 */
import type { ProposalDetail, TaskStatus } from '../../../../contract/index.ts'
import { triggerId } from '../../../../contract/lines.ts'
import { nameOfOrigin, workflowTitle } from '../../../../contract/naming.ts'
import { workOfSkill } from '../../../../contract/skills.ts'
import { markedAsWorkOf } from '../../../../contract/workOf.ts'
import { listInstalledSkills } from '../../../agentWork/skills/index.ts'
import {
  getWorkflowSteps,
  listWaitingSteps,
  listWorkflows,
  type WaitingStep,
} from '../../../agentWork/workflows/index.ts'
import { learnersOf } from '../../../frame/events/index.ts'
import { clip, fold, localMinute, wordsOf } from '../../../frame/text/index.ts'
import { loadRegistry } from '../../../keeping/workspaces/index.ts'
import { listCurricula } from '../../../learning/education/index.ts'
import { listProviders } from '../../../models/providers/index.ts'
import { getAgent, listAgents, listUserFacts, sentencesNamed } from '../../../records/agents/index.ts'
import { listOpenSets, listWaiting } from '../../../records/approvals/index.ts'
import { listChiefMessages, listChiefSessions } from '../../../records/conversations/index.ts'
import { listPolicies } from '../../../records/governance/index.ts'
import { listClients, listProjects } from '../../../records/organisation/index.ts'
import { listNamedConnections } from '../../../services/connections/index.ts'
import type { CapabilityParams, DescriptorParam, ReferenceType } from '../catalogue/index.ts'
import type { DispatchContext } from '../context.ts'
import {
  ID_LIKE,
  idsFrom,
  matchByIdOrName,
  type Named,
  offeredNames,
  quotedValue,
  type Resolution,
  WHICH,
} from './match.ts'
import { matchByText, type Told } from './matchText.ts'
import { notesInView, openFlags, statusInWords, tasksCalled, tasksIn } from './told.ts'

/** `resolved` holds the parameters that are declared before the one in question. */
type List<Row extends Named = Named> = (
  context: DispatchContext,
  resolved: CapabilityParams,
) => readonly Row[]

/**
 * A miss or an ambiguity is returned by `find` as an error text. `get` and `alike` are optional,
 * and tasks are the one kind here that has them.
 */
interface Resolver {
  /** The record that a call means. */
  readonly find: (value: string, param: DescriptorParam, ...where: Parameters<List>) => Resolution
  /**
   * The records among which a value can choose. `find` may be stricter than this, as for tasks and
   * waiting steps, where the declared `among` narrows the choice by state.
   */
  readonly list: List
  /** The record with this id, where the list can be long. */
  readonly get?: (id: string, context: DispatchContext) => Named | undefined
  /** All that may have the same name as this one, where the list can be long. */
  readonly alike?: (record: Named, context: DispatchContext) => readonly Named[]
}

/** How each kind of reference finds its record. */
export const RESOLVERS: Readonly<Record<ReferenceType, Resolver>> = {
  agentRef: byName('agent', ({ workspaceId }) =>
    listAgents(workspaceId).map(({ id, name, role }) => ({ id, name, about: role.jobTitle })),
  ),
  workflowRef: byName('workflow', () =>
    listWorkflows().map(workflow => ({
      id: workflow.id,
      name: workflowTitle(workflow),
      workOf: learnersOf(workflowTitle(workflow)),
      about: `${workflow.status}, ${localMinute(new Date(workflow.createdAt))}`,
    })),
  ),
  stepRef: byName('step', (_context, { workflow }) => stepsOf(workflow)),
  stepOrTriggerRef: byName('step', (_context, { workflow }) => [
    ...stepsOf(workflow),
    { id: triggerId(String(workflow)), name: 'Trigger' },
  ]),
  waitingRef: {
    find: findWaiting,
    // The id is that of the task, not of the step, because several runs can wait at the same step.
    // An empty request is dropped from the name, so that no dash is left dangling. Unlike
    // `findWaiting`, this lists approvals and decisions alike.
    list: (_context, { workflow }) =>
      listWaitingSteps(String(workflow)).map(step => ({
        id: step.taskId,
        name: [step.name, step.request.trim()].filter(Boolean).join(' — '),
        about: cameAt(step.origin),
        details: detailsOf(step),
        workOf: step.agentId,
      })),
  },
  providerRef: byName('provider', () =>
    listProviders().map(({ id, name, vendor, defaultModel }) => ({
      id,
      name,
      about: [vendor, defaultModel].filter(Boolean).join(', '),
    })),
  ),
  policyRef: byName('policy', ({ workspaceId }) =>
    listPolicies(workspaceId).map(({ id, title, status, createdAt }) => ({
      id,
      name: title,
      about: `${status}, ${localMinute(new Date(createdAt))}`,
    })),
  ),
  taskRef: {
    find: findTask,
    list: ({ workspaceId }) => tasksIn(workspaceId),
    // The narrowed list can hold a task whose id merely begins with the given one, so the whole id
    // is compared again.
    get: (id, { workspaceId }) => tasksIn(workspaceId, id).find(task => task.id === id),
    alike: (task, { workspaceId }) => tasksCalled(task, workspaceId),
  },
  noteRef: { find: value => matchByText(value, notesInView(), 'note'), list: notesInView },
  flagRef: { find: value => matchByText(value, openFlags(), 'flag'), list: openFlags },
  sessionRef: {
    // The pattern is anchored at both ends. “this” or “Current conversation” means the session of
    // the call, while “This year’s taxes” goes on to be matched with the titles.
    find: (value, _param, { sessionId }) =>
      /^(?:this|current)(?: conversation)?$/i.test(value.trim())
        ? { id: sessionId }
        : matchByIdOrName(value, conversations(), 'conversation'),
    list: conversations,
  },
  connectionRef: { find: findConnection, list: ({ workspaceId }) => listNamedConnections(workspaceId) },
  projectRef: byName('project', () => {
    // The clients are put in a map once, so that they needn't be searched for each project. A
    // project without a client is personal, and one whose client is missing from the map belongs
    // to “a deleted client”.
    const clients = new Map(listClients().map(({ id, name }) => [id, name]))
    return listProjects().map(({ id, name, clientId, createdAt }) => ({
      id,
      name,
      about: `${clientId ? `of ${clients.get(clientId) ?? 'a deleted client'}` : 'personal'}, ${madeAt(createdAt)}`,
    }))
  }),
  clientRef: byName('client', () =>
    listClients().map(({ id, name, createdAt }) => ({ id, name, about: madeAt(createdAt) })),
  ),
  workspaceRef: byName('workspace', () =>
    loadRegistry().map(({ id, name, root }) => ({ id, name, about: root })),
  ),
  curriculumRef: { find: value => matchByText(value, curricula(), 'curriculum'), list: curricula },
  // Several agents can have the same skill, which is then listed once.
  skillRef: byName('installed skill', () => [
    ...new Map(
      listInstalledSkills().map(skill => [
        skill.skillId,
        {
          id: skill.skillId,
          name: skill.slug,
          about: `from ${skill.sourceName}`,
          workOf: workOfSkill(skill),
        },
      ]),
    ).values(),
  ]),
  installRef: { find: findInstall, list: installs },
  acquisitionRef: byName('skill acquisition', () =>
    listOpenSets().map(({ id, query, created_at }) => ({
      id,
      name: query,
      about: localMinute(new Date(created_at)),
    })),
  ),
  // The chief reads facts with a mark and a date, and may repeat these.
  factRef: {
    // A fact is its own id, so the id returned here is text: the sentences that `sentencesNamed`
    // picks from the fact that was found.
    find(value, _param, context) {
      // Both ends can need stripping, hence the `g` flag: “- Likes tea (noted 2026-03-01)” becomes
      // “Likes tea”.
      const words = value.replace(/^- | \(noted [\d-]+\)$/g, '')
      const found = matchByText(words, factsAboutUser(context), 'recorded fact')
      // A fact can say several things. Only the sentences that are meant go.
      return 'id' in found ? { id: sentencesNamed(found.id, words) } : found
    },
    // `find` can return a part of a fact, which is the id of no row as it stands. Where the
    // resolved `noLongerTrue` is within a fact, that row takes the part as its id and name, so
    // that the id can be looked up in the list.
    list: (context, { noLongerTrue }) =>
      factsAboutUser(context).map(fact =>
        typeof noLongerTrue === 'string' && fact.id.includes(noLongerTrue)
          ? { ...fact, id: noLongerTrue, name: noLongerTrue }
          : fact,
      ),
  },
  proposedCurriculumRef: waitingCard(
    'curriculum-ratification',
    'proposed curriculum',
    'No proposed curriculum waits for the user now.',
  ),
  failedModuleRef: waitingCard(
    'curriculum-failure-choice',
    'failed module',
    'No failed module waits for the user’s choice now.',
  ),
  spotCheckRef: waitingCard(
    'spot-check',
    'spot-check',
    'No spot-check waits for scores now. The user begins one with “Score it” in the teach view, below an examined module.',
  ),
  trustProposalRef: waitingCard(
    'graduation-trust-proposal',
    'trust proposal',
    'No trust proposal waits for the user now. One comes when an agent graduates.',
  ),
  screenTaskRef: oneThatWaits(
    'proposed task',
    'No computer-use task waits for its start in this conversation. Propose one first.',
    ({ sessionId }) =>
      listChiefMessages(sessionId).flatMap(({ event }) =>
        event?.type === 'task' && event.proposal && !event.taskId
          ? { id: event.proposal.id, name: event.goal, about: `in ${event.proposal.targetApp}` }
          : [],
      ),
  ),
}

/**
 * A conversation without a title of its own goes by its default title.
 */
function conversations() {
  return listChiefSessions().map(({ id, title, defaultTitle, updatedAt }) => ({
    id,
    name: title ?? defaultTitle,
    about: localMinute(new Date(updatedAt)),
  }))
}

/** The subjects that agents learn. They are also found by their agent, as not every model may read what that learns. */
function curricula() {
  // `text` repeats `about` so that `matchByText` searches it: “Ida” finds a subject called “Lamps”
  // by “of Ida”. “A deleted agent” can be searched for in the same way.
  return listCurricula().map(({ id, domain, agent_id, status }) => {
    const about = `of ${getAgent(agent_id)?.name ?? 'a deleted agent'}, ${status}`
    return { id, name: domain, about, text: about, workOf: agent_id }
  })
}

/** Finds a card in the approvals by its subject or its agent. */
function waitingCard(kind: string, called: string, none: string): Resolver {
  // The list is a function, so the cards are read when a call is resolved and not when `RESOLVERS`
  // is built.
  return oneThatWaits(called, none, () =>
    listWaiting(kind).map(({ id, name, agentId }) => {
      // This is both shown to the user and searched, so a card can be named by its agent.
      const about = `for ${getAgent(agentId)?.name ?? 'a deleted agent'}`
      return { id, name, about, text: about, workOf: agentId }
    }),
  )
}

/** Finds something that waits for the user. If none is named, it is the only one. */
function oneThatWaits(called: string, none: string, list: List<Told>): Resolver {
  return {
    // An empty value is allowed and means “the one that waits”. The order of the checks decides
    // which error is given: that nothing waits is said first, even if the call names something.
    find(value, _param, ...where) {
      // Read once, so that the count, the match and the offered names all speak of the same rows.
      const waiting = list(...where)
      const [first] = waiting
      if (!first) return { error: `${none} Nothing was done.` }
      if (value) return matchByText(value, waiting, called)
      // Without a name, nothing is chosen among several. The error lists them instead.
      if (waiting.length === 1) return { id: first.id }
      return {
        error: `More than one ${called} waits: ${offeredNames(waiting)}. ${WHICH}`,
      }
    },
    list,
  }
}

/**
 * The map is keyed by the text, so a fact that was noted twice becomes one row. Otherwise the two
 * would have the same id and make each other ambiguous. The later entry supplies `workOf`.
 */
function factsAboutUser({ chiefAgentId }: DispatchContext) {
  const facts = new Map(listUserFacts(chiefAgentId).map(noted => [noted.fact, noted]))
  return [...facts.values()].map(({ fact, workOf }) => ({ id: fact, name: fact, workOf }))
}

/** When a record was made. The table has the time in Greenwich, but doesn't say so. */
function madeAt(time: string) {
  // Without the “Z”, a date with a time would be read as local time and be off by the distance to
  // Greenwich. Only a time that names no zone belongs here.
  return `made ${localMinute(new Date(`${time}Z`))}`
}

/**
 * `workflow` comes from the resolved parameters and has no certain type. If it is missing, the
 * steps of a workflow called 'undefined' are looked up, so the parameter has to be declared before
 * the step.
 */
const stepsOf = (workflow: unknown): Named[] =>
  getWorkflowSteps(String(workflow)).map(({ id, name, stepOrder, agentId }) => ({
    id,
    workOf: agentId,
    name,
    about: `number ${stepOrder}`,
  }))

/**
 * The context and the resolved parameters go on to `list`, but the declaration is ignored, so an
 * `among` has no effect on these kinds.
 */
function byName(kind: string, list: List): Resolver {
  return {
    find: (value, _param, ...where) => matchByIdOrName(value, list(...where), kind),
    list,
  }
}

/** Finds a connection, also by the text on its card, with or without the account. */
function findConnection(
  value: string,
  _param: DescriptorParam,
  { workspaceId }: DispatchContext,
): Resolution {
  // The alias or the platform name must equal the value, apart from what `fold` evens out.
  const connections = listNamedConnections(workspaceId)
  const shown = connections.filter(({ alias, platformName }) =>
    [alias, platformName].some(name => fold(name) === fold(value)),
  )
  // A single hit is passed on as its id, which then matches as such. With two connections to “Lamp
  // Suite”, that name gives two hits and is passed on as it was said, while “Lamp Suite (work)”
  // still gives one. The inner fallback is there for the types, as a list of length 1 has a first
  // entry.
  return matchByIdOrName(shown.length === 1 ? (shown[0]?.id ?? value) : value, connections, 'connection')
}

/** The skills of all agents. Each of them can be taken away from one agent alone. */
function installs(): Named[] {
  // There is one row for each installation, so a skill that three agents have appears three times.
  // `skillRef` merges these by the id of the skill.
  return listInstalledSkills().map(skill => ({
    id: skill.id,
    name: skill.slug,
    about: `of ${getAgent(skill.agentId)?.name ?? 'a deleted agent'}, from ${skill.sourceName}`,
    workOf: workOfSkill(skill),
  }))
}

function findInstall(value: string): Resolution {
  // The id of a skill isn't the id of an installation, so it is translated into the slug first. If
  // several agents have that skill, the slug fits several rows and the agent has to be told. Any
  // other value is matched as it is.
  const slug = listInstalledSkills().find(({ skillId }) => skillId === value.trim())?.slug
  return matchByIdOrName(slug ?? value, installs(), 'installed skill')
}

/**
 * A status that isn't listed gives undefined, which equals no kind of waiting step, so it selects
 * nothing in `findWaiting`.
 */
const WAITS: Partial<Record<TaskStatus, WaitingStep['kind']>> = {
  paused_approval: 'approval',
  paused_decision: 'decision',
}

/**
 * The details come in the order of reading: what started the run, what the action does, facts
 * about it, then remarks. Just an approval has a question, so a decision shows at most its origin.
 * Absent parts leave no empty line.
 */
function detailsOf(step: WaitingStep): ProposalDetail[] {
  const startedBy = nameOfOrigin(step.origin)
  const question = step.kind === 'approval' ? step.question : undefined
  return [
    ...(startedBy ? [{ label: 'About', value: startedBy }] : []),
    ...(question ? [{ label: 'What it does', value: question.title, parts: question.fields }] : []),
    ...(question?.about ?? []),
    ...(question?.remarks ?? []).map(value => ({ label: 'Note', value })),
  ]
}

/**
 * `startedAt` is given to `Date` as it is, whereas `madeAt` has to add the zone.
 */
const cameAt = ({ startedAt }: WaitingStep['origin']) => `came ${localMinute(new Date(startedAt))}`

/**
 * Finds a step that waits. If none is named, it is the only one. If several wait at the same step, the user knows them
 * by their subjects and senders.
 */
function findWaiting(
  value: string,
  { among = [] }: DescriptorParam,
  { approved }: DispatchContext,
  { workflow }: CapabilityParams,
): Resolution {
  // With no `among` declared, nothing passes this filter, and the call is told that no step waits.
  const waiting = listWaitingSteps(String(workflow)).filter(({ kind }) =>
    among.some(status => WAITS[status] === kind),
  )
  // After approval the value must be the whole id of a task that still waits. This comes before
  // any matching by words, so that the approval can't move to another step that happens to fit.
  if (approved && !waiting.some(({ taskId }) => taskId === value)) {
    return { error: 'That step no longer waits. Its task says what became of it.' }
  }
  if (waiting.length === 0) {
    return { error: 'No step of that workflow waits for that now. Nothing was done.' }
  }
  // An empty value fits all that wait, so it succeeds if there is one and asks which is meant if
  // there are more.
  const fitting = stepsMeant(value.trim(), waiting)
  const [first] = fitting
  if (first && fitting.length === 1) return { id: first.taskId }
  const what = first ? 'Several steps that wait fit' : 'No step that waits fits'
  // The lines to choose from hold words of agents and senders, so they are kept apart from the
  // error in `quoted`. If some steps fit, just those are shown, otherwise all that wait, up to
  // `MOST_TOLD`.
  return {
    error: `${what} “${quotedValue(value)}”. Nothing was done. ${WHICH}`,
    quoted: (first ? fitting : waiting).slice(0, MOST_TOLD).map(inALine).join('\n'),
  }
}

const MOST_TOLD = 20

/**
 * The first 8 characters of the id stay outside the mark, as they are what the user can give back:
 * `stepsMeant` accepts the beginning of an id. The name, request and origin are marked as the
 * agent's work.
 */
const inALine = ({ taskId, agentId, name, request, origin }: WaitingStep): string =>
  `${taskId.slice(0, 8)}: ${markedAsWorkOf(agentId, `${name} — ${clip(request, 80)} (${[cameAt(origin), nameOfOrigin(origin)].filter(Boolean).join(', ')})`)}`

/**
 * Tries the surest reading first: a long enough id, then the exact name of a step, then the words.
 * Several results mean that the value is ambiguous, which the caller reports.
 */
function stepsMeant(wanted: string, waiting: readonly WaitingStep[]): readonly WaitingStep[] {
  const ids = idsFrom(
    wanted,
    waiting.map(({ taskId }) => taskId),
  )
  const byId = waiting.filter(({ taskId }) => ids.includes(taskId))
  // A short value may just as well be a word or a number, so its hits among the ids are held back
  // until nothing else fits.
  if (byId.length > 0 && wanted.length >= ID_LIKE) return byId
  const named = waiting.filter(({ name }) => fold(name) === fold(wanted))
  if (named.length > 0) return named
  // This has to come before the comparison of words, since an empty value has none and would fit
  // no step that way.
  if (!wanted) return waiting
  // `every` is true for an empty list, so without the check of the length a step with no subject
  // would fit whatever is said.
  const isWithin = (some: readonly string[], all: readonly string[]) =>
    some.length > 0 && some.every(word => all.includes(word))
  const words = wordsOf(fold(wanted))
  const told = waiting.filter(({ name, request, origin }) => {
    const subject = wordsOf(fold(origin.subject))
    // The user may say more than the subject, as in "the one about the ferry".
    const all = wordsOf(fold([name, request, origin.subject, origin.sender].join(' ')))
    // Either all words of the value occur in the step, or all words of the subject occur in the
    // value. With the subject “Ferry times”, “ferry” fits the first way and “the one about the
    // ferry times” the second.
    return isWithin(words, all) || isWithin(subject, words)
  })
  return told.length > 0 ? told : byId
}

/** Finds a task. If several have the same words, it is the one in a fitting state. */
function findTask(value: string, { among }: DescriptorParam, { workspaceId }: DispatchContext): Resolution {
  const wanted = value.trim()
  // A short value isn't tried as an id here, as it may be a word or a number of the text.
  const begun = wanted.length >= ID_LIKE ? tasksIn(workspaceId, wanted) : []
  // One hit spares reading all tasks. With none or several, the whole list is needed, so that the
  // words are compared too or the error can name the candidates.
  const tasks = begun.length === 1 ? begun : tasksIn(workspaceId)
  if (!among) return matchByText(value, tasks, 'task')
  const fitting = tasks.filter(task => among.includes(task.status))
  // Tasks in other states are left out first, so that they can't make the value ambiguous. If a
  // running and a deleted task have the same words and `among` is ['running'], the running one is
  // found.
  const found = matchByText(value, fitting, 'task')
  if ('id' in found) return found
  // This second search is for the error alone. A task that it finds is in the wrong state, and its
  // id isn't returned.
  const other = matchByText(value, tasks, 'task')
  const task = 'id' in other && tasks.find(({ id }) => id === other.id)
  if (task) return { error: `That task is ${statusInWords(task.status)}: this can't be done with it.` }
  // If a single state is asked for and no task is in it, saying so helps more than offering the
  // nearest of none. Otherwise the first error stands, which speaks of the tasks in a fitting
  // state.
  return fitting.length === 0 && among.length === 1
    ? { error: `No task is ${among.map(statusInWords)} now.` }
    : found
}
