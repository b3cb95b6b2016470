import { useEffect, useRef, useState } from 'react'
import type { Agent, Task } from '../../../../../contract/index.ts'
import { ErrorLine } from '../../../../shared/ErrorLine.tsx'
import { StateGlyph } from '../../../../shared/icons.tsx'
import { messageOf, RegField, useRequest } from '../../../../shared/index.ts'
import { Markdown } from '../../../../shared/markdown/Markdown.tsx'
import { Group, Next, Skip, Step, Text } from '../Step.tsx'
import { createFirstAgent, findAgent, runFirstTask } from './firstTask.ts'
import styles from './steps.module.css'

interface TeachStepProps {
  /** What the steps before could not save, a sentence each. */
  unsaved: readonly string[]
  /** The provider that was connected on the way, unless the application has ended since. */
  providerId: string | undefined
  onComplete(): void
}

/** A first agent does a first task, on the provider that the user has just connected. */
export function TeachStep({ unsaved, providerId, onComplete }: TeachStepProps) {
  const [phase, setPhase] = useState<'task' | 'running' | 'done'>('task')
  const [agentName, setAgentName] = useState('Researcher')
  const [purpose, setPurpose] = useState('Find, synthesize, and summarize information accurately.')
  const [taskText, setTaskText] = useState(
    'In three short bullet points: what kinds of work can I delegate to agents like you in this app?',
  )
  const present = useRequest(findAgent)
  const order = useRequest(() => whoIsAsked(providerId), [providerId])
  const [created, setCreated] = useState<Agent>()
  const agent = created ?? present.value
  const [finished, setFinished] = useState<Task>()
  const [waitsFor, setWaitsFor] = useState<string>()
  const [err, setErr] = useState('')
  const watching = useRef(new AbortController())
  const atWork = useRef(false)
  useEffect(() => () => watching.current.abort(), [])

  async function attempt(act: () => Promise<void>) {
    if (atWork.current) return
    atWork.current = true
    setErr('')
    try {
      await act()
    } catch (error) {
      setErr(messageOf(error))
      setPhase('task')
      return { ok: false, error: messageOf(error) }
    } finally {
      atWork.current = false
    }
  }

  const create = () =>
    attempt(async () => setCreated(await createFirstAgent(agentName.trim(), purpose.trim())))

  const run = () =>
    attempt(async () => {
      if (!agent || !taskText.trim()) return
      setPhase('running')
      watching.current = new AbortController()
      try {
        const { signal } = watching.current
        const task = { agent, text: taskText.trim(), providerId, signal, onWait: setWaitsFor }
        setFinished(await runFirstTask(task).catch(withWayOut))
        setPhase('done')
      } finally {
        watching.current.abort()
      }
    })

  const title = 'PUT A REAL AGENT TO WORK'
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
  const skip = (
    <Skip regId="onboarding.skip-enter-empty-cockpit" onClick={onComplete}>
      SKIP — ENTER EMPTY COCKPIT
    </Skip>
  )

  if (present.underWay) return null
  if (!agent) {
    return (
      <>
        <Step
          key="agent"
          title={title}
          error={err}
          actions={
            <Next regId="onboarding.create-agent" onClick={create}>
              CREATE AGENT →
            </Next>
          }
        >
          {problems}
          <Text>
            This creates a real agent in your workspace — the same kind you will build later, not a tutorial
            prop.
          </Text>
          <Group caption="Name">
            <RegField
              regId="onboarding.agent-name"
              surface="onboarding"
              label="Name"
              placeholder="agent name"
              className="field"
              autoComplete="off"
              value={agentName}
              onChange={event => setAgentName(event.target.value)}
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
        {skip}
      </>
    )
  }

  if (phase === 'done' && finished) {
    const { result, meta } = finished
    return (
      <Step
        key="done"
        title={title}
        actions={
          <Next regId="onboarding.enter-cockpit" good onClick={onComplete}>
            ENTER COCKPIT →
          </Next>
        }
      >
        {problems}
        {!meta.cutOff && <p className={`caption ${styles.complete}`}>TASK COMPLETE — REAL MODEL OUTPUT:</p>}
        {/* biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls by the keyboard, too */}
        <div className={styles.result} tabIndex={0}>
          <Markdown text={result} />
        </div>
        {meta.cutOff && <p className={`second ${styles.cutOff}`}>{meta.cutOff}</p>}
      </Step>
    )
  }

  const running = phase === 'running'
  return (
    <>
      <Step
        key="task"
        title={title}
        error={err}
        actions={
          <>
            {running && (
              <p className={`second ${styles.working}`} role="status">
                <StateGlyph state="running" />
                {agent.name} is at work
              </p>
            )}
            <Next regId="onboarding.ctrl-3" disabled={running} onClick={run}>
              {running ? 'RUNNING (REAL DISPATCH)…' : 'RUN TASK →'}
            </Next>
          </>
        }
      >
        {problems}
        <Text>
          {created
            ? 'Agent created. Give it its first real task:'
            : `${agent.name} is in your workspace already. Give it a real task:`}
        </Text>
        {running && waitsFor && <Text>{waitsFor}</Text>}
        <RegField
          multiline
          regId="onboarding.task-text"
          surface="onboarding"
          label="First task"
          className={`field ${styles.task}`}
          rows={3}
          value={taskText}
          onChange={event => setTaskText(event.target.value)}
        />
      </Step>
      {skip}
    </>
  )
}

/** Who has several providers may have just connected one that isn't the first. */
async function whoIsAsked(connectedId: string | undefined): Promise<string | null> {
  const enabled = (await window.tavik.providers.list()).filter(provider => provider.enabled)
  const connected = enabled.find(({ id }) => id === connectedId)
  const [first] = enabled
  if (!first || !connected || first === connected) return null
  return `Kaelo asks ${first.name} first, and ${connected.name} if that fails. You can change the order in Settings → Providers.`
}

/** The settings, of which most sentences speak, can't be reached from here. */
function withWayOut(error: unknown): never {
  const sentence = messageOf(error)
  const way = 'skip this step and choose another provider in Settings → Providers.'
  if (sentence.includes('Settings → Providers')) throw new Error(`${sentence} To get there, skip this step.`)
  if (!sentence.includes(CHOOSE)) throw new Error(`${sentence} Or ${way}`)
  throw new Error(sentence.replace(CHOOSE, way))
}

const CHOOSE = 'choose another provider.'
