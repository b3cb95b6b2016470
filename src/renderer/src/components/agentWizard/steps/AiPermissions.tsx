/*
 * Edits which AI tools and providers an agent may use and how many tokens a task may take. Both
 * lists in the record hold just the chosen entries, so a tick adds an entry and clearing it takes
 * the entry out again, through withOrWithout. Chosen ids that match no current provider still get
 * a row, since they count in the stored list and the user needs a way to clear them. The sentence
 * under the providers comes from reachOf, which compares the two counts.
 */
import { MOST_TOKENS } from '../../../../../contract/agents.ts'
import { RegSlider } from '../../../../shared/index.ts'
import { grouped } from '../../../lib/wording.ts'
import { AI_TOOLS, choiceInWords } from '../choices.ts'
import { CheckRow, Group } from './parts.tsx'
import type { StepProps } from './Step.tsx'
import styles from './Steps.module.css'

/**
 * Serves as both the minimum and the step of the slider, so its stops are multiples of it: 256,
 * 512, 768 and so on.
 */
const LEAST = 256

export function AiPermissions({ record, change, providers }: StepProps) {
  const { allowedTools, allowedProviderIds, maxTokensPerTask } = record
  // Takes the id first and gives back the handler for that row. The new list is built from the
  // record passed to the callback, not from the one this render saw, so two quick ticks don't
  // overwrite each other.
  const allow = (id: string) => (on: boolean) =>
    change(last => ({ allowedProviderIds: withOrWithout(last.allowedProviderIds, id, on) }))
  // With an empty provider list, every chosen id lands here, because the inner test holds for an
  // empty array.
  const removed = allowedProviderIds.filter(id => providers.every(provider => provider.id !== id))
  return (
    <div className={styles.groups}>
      <Group caption="Allowed Tools">
        {AI_TOOLS.map(tool => (
          <CheckRow
            key={tool}
            label={choiceInWords(tool)}
            checked={allowedTools.includes(tool)}
            onChange={on => change(last => ({ allowedTools: withOrWithout(last.allowedTools, tool, on) }))}
          />
        ))}
        <p className={`second ${styles.line}`}>Web search counts in tasks, not in steps of workflows.</p>
      </Group>
      <Group caption="Allowed Providers">
        {providers.length === 0 && <p className="empty">No providers configured yet.</p>}
        {providers.map(({ id, name, vendor }) => (
          <CheckRow
            key={id}
            label={`${name} (${vendor})`}
            checked={allowedProviderIds.includes(id)}
            onChange={allow(id)}
          />
        ))}
        {removed.map(id => (
          <CheckRow key={id} label="A provider that was removed" checked onChange={allow(id)} />
        ))}
        {(providers.length > 0 || removed.length > 0) && (
          <p className={`second ${styles.line}`}>{reachOf(allowedProviderIds, removed)}</p>
        )}
      </Group>
      <Group caption="Max Tokens per Task">
        <div className={styles.row}>
          <RegSlider
            regId="settings.set-3"
            surface="settings"
            label="Max Tokens per Task"
            min={LEAST}
            max={MOST_TOKENS}
            step={LEAST}
            value={maxTokensPerTask}
            onChange={tokens => change({ maxTokensPerTask: tokens })}
          />
          <span className={`value ${styles.amount}`}>{grouped(maxTokensPerTask)}</span>
        </div>
      </Group>
    </div>
  )
}

/** Says what the chosen providers mean for the agent's work. */
function reachOf(allowed: readonly string[], removed: readonly string[]): string {
  // Has to come first: with nothing chosen both counts are 0, and the last sentence would be
  // returned instead.
  if (allowed.length === 0) return 'None is chosen: the agent may use all of them.'
  // The removed ids are a part of the allowed ones, so a larger count means that at least one
  // chosen provider still exists. Two allowed with one removed gives 2 > 1 and this sentence; one
  // allowed that is also removed gives 1 > 1, which is false, and the next.
  if (allowed.length > removed.length) return 'The agent uses no other.'
  return 'The agent can’t work until you allow it another provider, or all of them by choosing none.'
}

/**
 * Filters the entry out before adding it, so it can't appear twice. An entry that is ticked goes
 * to the end: a, b with a included becomes b, a.
 */
const withOrWithout = (list: readonly string[], entry: string, included: boolean) => [
  ...list.filter(each => each !== entry),
  ...(included ? [entry] : []),
]
