import type { Agent, RunOrigin } from '../../../contract/index.ts'
import type { Input, Offer } from './action.ts'

/** What an agent is to do in a connected service, as a task of its own or as a step of a workflow. */
export interface Job {
  readonly agent: Agent
  readonly taskId: string
  /** The service, such as `gmail`, and the account at it. */
  readonly platformId: string
  readonly credentialId: string
  /** The user's own words. They alone say what to do, and to what. */
  readonly request: string
  /** What the steps before have handed over. It may be a stranger's mail. */
  readonly input: string
  /** Set if agents have written `input`, and nothing in it comes from a mail, a service or the like. */
  readonly isOwnText?: boolean
  /** The same as a text alone, for whoever reads it in a mail or a document. */
  readonly plain?: string
  /** The head of the mail that has started the run, or the row: a stranger's words. Not what is handed over. */
  readonly origin?: string
  /** Why the user is asked about each change, whatever they have ticked: a sentence for the question. */
  readonly whyAgain?: string
  readonly isStep: boolean
  /** Of a step: whose it is, as several can ask at once. */
  readonly run?: Pick<RunOrigin, 'triggeredBy' | 'subject' | 'sender'> & { readonly workflowName: string }
  /** The provider that the user has chosen for it by hand. */
  readonly providerId?: string
  /** The model of it that they have chosen. */
  readonly model?: string
  /** The action that the user has chosen. */
  readonly capabilityId?: string
  /** What the user has chosen for it to be done to. */
  readonly targetResourceId?: string
  /** Told of each change that was made or may have been, before anybody looks for what is new there. */
  readonly onChange?: (change: Change) => Promise<void>
}

/** A change in a service, and what that has answered: text or data, or nothing if it has failed. */
export interface Change {
  /** What the action is called at the service. */
  readonly name: string
  readonly input: Input
  readonly answer: unknown
}

/** An action that was carried out for a job. */
export interface Deed extends Pick<Offer, 'name' | 'effect'> {
  /** As it was chosen. */
  readonly input: Input
  /** What the service has answered. A stranger may have written it. */
  readonly answer: string
  /** Of a list that goes on: how much of it this is, as a sentence. */
  readonly incomplete?: string
  /** Whether that is a list of records. */
  readonly isList?: boolean
  /** Whether its server doesn't say what it does to the data there. Mostly it has only looked something up. */
  readonly mayOnlyRead?: boolean
}

/** What a model has filled in so that it can't be done, and why not. */
export interface Misfilled extends Pick<Deed, 'name' | 'input'> {
  readonly goesOn: boolean
  readonly why: string
}

/** A job, and what has come of it so far. */
export interface JobSoFar extends Job {
  readonly done: readonly Deed[]
  readonly misfilled?: Misfilled
  /** What it has created before. Its step has that as target by now, for later runs. */
  readonly createdId?: string
}

export const hasChanged = ({ done }: Pick<JobSoFar, 'done'>): boolean =>
  done.some(({ effect }) => effect !== 'reads')

export const hasRead = ({ done }: Pick<JobSoFar, 'done'>): boolean =>
  done.some(({ effect }) => effect === 'reads')
