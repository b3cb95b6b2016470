/*
 * Leads the user from an agent to the result of a first task. `TeachStep` looks for an existing
 * agent and shows `NewAgent` if there is none, then `FirstTask`, and `Finished` once a task is
 * there; its `created` and `finished` states decide which. The two forms leave the work to
 * `firstTask.ts` and run it through `useAttempt`, which holds their error and ignores presses
 * while one is under way. Skipping and finishing both end in the same `onComplete`.
 */
import { type ReactNode, useEffect, useRef, useState } from 'react'
import type { Agent, Task } from '../../../../../contract/index.ts'
import { ErrorLine, messageOf, RegField, StateGlyph, useRequest } from '../../../../shared/index.ts'
import { Markdown } from '../../../../shared/markdown/Markdown.tsx'
import { Group, Next, Skip, Step, Text } from '../Step.tsx'
import { createFirstAgent, findAgent, runFirstTask } from './firstTask.ts'
import styles from './steps.module.css'

const TITLE = 'PUT A REAL AGENT TO WORK'

interface TeachStepProps {
  /** What earlier steps couldn't save, in sentences. */
  unsaved: readonly string[]
  /** The provider that was connected in this run. It is unknown if the application was restarted since. */
  providerId: string | undefined
  onComplete(): void
}

/** A first agent does a first task, on the provider that the user has just connected. */
export function TeachStep({ unsaved, providerId, onComplete }: TeachStepProps) {
  const present = useRequest(findAgent)
  const order = useRequest(() => whoIsAsked(providerId), [providerId])
  const [created, setCreated] = useState<Agent>()
  const [finished, setFinished] = useState<Task>()
  // The new agent comes first because the search isn't repeated after creating one, so its value
  // would still say that there is none.
  const agent = created ?? present.value
  // Passed as children to whichever screen is shown, so the notices stay visible from the first
  // form to the result.
  const problems = (
    <>
      {unsaved.map(sentence => (
        <ErrorLine key={sentence}>
          {`${sentence} You can run setup again from Settings → Workspace.`}
        </ErrorLine>
      ))}
      {order.value && <Text>{order.value}</Text>}
    </>
  )

  // Until the search is over, it isn't known whether an agent exists. Showing the form already
  // would let the user create a second one.
  if (present.underWay) return null
  if (finished) {
    return (
      <Finished task={finished} onComplete={onComplete}>
        {problems}
      </Finished>
    )
  }
  return (
    <>
      {agent ? (
        <FirstTask
          agent={agent}
          isNew={created !== undefined}
          providerId={providerId}
          onFinished={setFinished}
        >
          {problems}
        </FirstTask>
      ) : (
        <NewAgent onCreated={setCreated}>{problems}</NewAgent>
      )}
      <Skip regId="onboarding.skip-enter-empty-cockpit" onClick={onComplete}>
        SKIP — ENTER EMPTY COCKPIT
      </Skip>
    </>
  )
}

/**
 * Makes only one attempt at a time. There should be only one agent and one task, however often the button is pressed.
 */
function useAttempt() {
  const [error, setError] = useState('')
  // A ref changes at once, while state would change only with the next render. Two quick clicks
  // would then both read false and both start.
  const atWork = useRef(false)
  async function attempt(act: () => Promise<void>) {
    if (atWork.current) return
    atWork.current = true
    setError('')
    try {
      await act()
    } catch (failure) {
      setError(messageOf(failure))
      // The failure is returned, not thrown again, so the promise still resolves. A success and an
      // ignored press both give undefined.
      return { ok: false, error: messageOf(failure) }
    } finally {
      // Also runs after a failure; otherwise the button would do nothing from then on.
      atWork.current = false
    }
  }
  return { error, attempt }
}

function NewAgent({ onCreated, children }: { onCreated(agent: Agent): void; children: ReactNode }) {
  const [name, setName] = useState('Researcher')
  const [purpose, setPurpose] = useState('Find, synthesize, and summarize information accurately.')
  const { error, attempt } = useAttempt()
  // `onCreated` is reached only if the agent was really created. The parent then replaces this
  // form by `FirstTask`; after a failure the form stays with its text and the error.
  const create = () => attempt(async () => onCreated(await createFirstAgent(name.trim(), purpose.trim())))
  return (
    <Step
      title={TITLE}
      error={error}
      actions={
        <Next regId="onboarding.create-agent" onClick={create}>
          CREATE AGENT →
        </Next>
      }
    >
      {children}
      <Text>
        This creates a real agent in your workspace — the same kind you will build later, not a tutorial prop.
      </Text>
      <Group caption="Name">
        <RegField
          regId="onboarding.agent-name"
          surface="onboarding"
          label="Name"
          placeholder="agent name"
          className="field"
          autoComplete="off"
          value={name}
          onChange={event => setName(event.target.value)}
        />
      </Group>
      <Group caption="Purpose">
        <RegField
          regId="onboarding.what-should-it-do"
          surface="onboarding"
          label="Purpose"
          placeholder="what should it do?"
          className="field"
          autoComplete="off"
          value={purpose}
          onChange={event => setPurpose(event.target.value)}
        />
      </Group>
    </Step>
  )
}

interface FirstTaskProps {
  agent: Agent
  /** Set if the agent was created in this step. */
  isNew: boolean
  providerId: string | undefined
  onFinished(task: Task): void
  children: ReactNode
}

function FirstTask({ agent, isNew, providerId, onFinished, children }: FirstTaskProps) {
  const [text, setText] = useState(
    'In three short bullet points: what kinds of work can I delegate to agents like you in this app?',
  )
  const [isRunning, setRunning] = useState(false)
  const [waitsFor, setWaitsFor] = useState<string>()
  const { error, attempt } = useAttempt()
  const watching = useRef(new AbortController())
  // Reads the ref when the component goes away, so it aborts the controller of the latest run, not
  // the one from the first render.
  useEffect(() => () => watching.current.abort(), [])

  const run = () =>
    attempt(async () => {
      // A blank text ends the attempt quietly: no task starts and no error is shown.
      if (!text.trim()) return
      setRunning(true)
      // An aborted controller can't be used again, and each run ends by aborting its own, so every
      // run needs a new one.
      watching.current = new AbortController()
      try {
        const { signal } = watching.current
        const task = { agent, text: text.trim(), providerId, signal, onWait: setWaitsFor }
        // `withWayOut` always throws, so a failed task goes on to `attempt` as an error and
        // `onFinished` gets only a real task.
        onFinished(await runFirstTask(task).catch(withWayOut))
      } finally {
        // Aborts after a success too, so that whatever still listens to the signal learns that the
        // run is over.
        watching.current.abort()
        setRunning(false)
      }
    })

  return (
    <Step
      title={TITLE}
      error={error}
      actions={
        <>
          {isRunning && (
            <p className={`second ${styles.working}`} role="status">
              <StateGlyph state="running" />
              {agent.name} is at work
            </p>
          )}
          <Next regId="onboarding.ctrl-3" disabled={isRunning} onClick={run}>
            {isRunning ? 'RUNNING (REAL DISPATCH)…' : 'RUN TASK →'}
          </Next>
        </>
      }
    >
      {children}
      <Text>
        {isNew
          ? 'Agent created. Give it its first real task:'
          : `${agent.name} is in your workspace already. Give it a real task:`}
      </Text>
      {isRunning && waitsFor && <Text>{waitsFor}</Text>}
      <RegField
        multiline
        regId="onboarding.task-text"
        surface="onboarding"
        label="First task"
        className={`field ${styles.task}`}
        rows={3}
        value={text}
        onChange={event => setText(event.target.value)}
      />
    </Step>
  )
}

interface FinishedProps {
  task: Task
  onComplete(): void
  children: ReactNode
}

/**
 * An answer that was cut off doesn't get the line saying that the task is complete. The text in
 * `meta.cutOff` follows the result instead.
 */
const Finished = ({ task: { result, meta }, onComplete, children }: FinishedProps) => (
  <Step
    title={TITLE}
    actions={
      <Next regId="onboarding.enter-cockpit" good onClick={onComplete}>
        ENTER COCKPIT →
      </Next>
    }
  >
    {children}
    {!meta.cutOff && <p className={`caption ${styles.complete}`}>TASK COMPLETE — REAL MODEL OUTPUT:</p>}
    {/* biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls by the keyboard, too */}
    <div className={styles.result} tabIndex={0}>
      <Markdown text={result} />
    </div>
    {meta.cutOff && <p className={`second ${styles.cutOff}`}>{meta.cutOff}</p>}
  </Step>
)

/** The provider that will do the task, if the user has several and has just connected one that isn't the first. */
async function whoIsAsked(connectedId: string | undefined): Promise<string | null> {
  // The filter keeps the list's order, so the first enabled provider counts as the one asked
  // first. With A and B enabled and B connected, the sentence names A, then B. With A connected,
  // or with no known id, there is nothing to explain and the answer is null.
  const enabled = (await window.tavik.providers.list()).filter(provider => provider.enabled)
  const connected = enabled.find(({ id }) => id === connectedId)
  const [first] = enabled
  if (!first || !connected || first === connected) return null
  return `Kaelo asks ${first.name} first, and ${connected.name} if that fails. You can change the order in Settings → Providers.`
}

/** Adds to an error how to reach the settings. Many sentences name them, but they can't be opened here. */
function withWayOut(error: unknown): never {
  const sentence = messageOf(error)
  const way = 'skip this step and choose another provider in Settings → Providers.'
  // This case goes first, so that a sentence that already names the settings doesn't get them a
  // second time. Otherwise, 'Please choose another provider.' becomes 'Please skip this step and
  // choose another provider in Settings → Providers.', and a sentence without that phrase gets the
  // advice added after 'Or'.
  if (sentence.includes('Settings → Providers')) throw new Error(`${sentence} To get there, skip this step.`)
  if (!sentence.includes(CHOOSE)) throw new Error(`${sentence} Or ${way}`)
  throw new Error(sentence.replace(CHOOSE, way))
}

/**
 * Has to match the wording of the errors exactly, including the small first letter and the full
 * stop. A sentence that differs gets the advice appended instead of replaced.
 */
const CHOOSE = 'choose another provider.'
