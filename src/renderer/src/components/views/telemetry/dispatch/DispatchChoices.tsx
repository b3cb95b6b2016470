import { useMemo } from 'react'
import type { Agent } from '../../../../../../contract/index.ts'
import { useRequest } from '../../../../../shared/index.ts'
import { HudSelect } from '../../../controls/HudSelect.tsx'
import { roster } from '../../../records/roster.ts'
import { useRecords } from '../../../records/useRecords.ts'
import styles from './DispatchBar.module.css'
import type { Order, OutputType } from './order.ts'
import { agentForRequest, agentsOf, allowedTo, canMake, providerFor, usableProviders } from './send.ts'

interface ChoicesProps {
  order: Order
  onChange(part: Partial<Order>): void
}

const OUTPUT_TYPES = [
  { value: 'text', label: 'Text' },
  { value: 'image', label: 'Image' },
  { value: 'audio', label: 'Audio' },
  { value: 'video', label: 'Video' },
]

const NONE: readonly Agent[] = []
const NOBODY: readonly string[] = []

/** The choices for a request: the agent, the kind of result, and the model. */
export function DispatchChoices({ order, onChange }: ChoicesProps) {
  const records = useRecords()
  const agents = records.agents.value ?? NONE
  const { hired, system } = roster(agents)
  const chosenAgent = agents.find(({ id }) => id === order.agentId)
  const chosenProvider = records.providers.value?.find(({ id }) => id === order.providerId)
  const usable = useRequest(usableProviders, [records.providers.value]).value ?? []

  // Pictures, speech and videos have their own models, so there is no choice.
  const isText = order.outputType === 'text'
  const { agentId, text } = order
  const projectId = records.context.value?.projectId ?? null
  const ofProject = useRequest(() => agentsOf(projectId), [projectId]).value ?? NOBODY
  // This compares the request with every agent, so it is done only after a change.
  const agent = useMemo(
    () => agentForRequest({ agentId, text }, agents, ofProject),
    [agentId, text, agents, ofProject],
  )
  const provider = isText ? providerFor(order, agent, usable) : undefined
  const models = useRequest(
    () => (provider ? window.tavik.providers.listModels(provider.id) : []),
    [provider?.id],
  )

  return (
    <div className={styles.choices}>
      <Choice
        regId="app.dispatch-agent"
        label="Agent"
        value={order.agentId}
        placeholder={records.agents.value && 'Deleted'}
        options={[auto('Auto agent'), ...[...hired, ...system].map(named)]}
        onChange={agentId => onChange({ agentId })}
      />
      <Choice
        regId="app.output-type"
        label="Output type"
        value={order.outputType}
        options={OUTPUT_TYPES}
        onChange={type =>
          onChange({
            outputType: type as OutputType,
            ...(type !== order.outputType && { providerId: '', model: '' }),
          })
        }
      />
      <Choice
        regId="app.dispatch-provider"
        label="Provider"
        value={order.providerId}
        placeholder={chosenProvider?.name ?? (records.providers.value && 'Removed')}
        options={[
          auto('Auto provider'),
          ...allowedTo(chosenAgent, usable)
            .filter(({ vendor }) => canMake(vendor, order.outputType))
            .map(named),
        ]}
        onChange={providerId => onChange({ providerId, model: '' })}
      />
      <Choice
        regId="app.dispatch-model"
        label="Model"
        value={order.model}
        options={[auto('Auto model'), ...(models.value ?? []).map(named)]}
        // With the model its provider is chosen as well, even if another one would have been used.
        onChange={model => onChange({ model, ...(model && { providerId: provider?.id }) })}
      />
    </div>
  )
}

interface Option {
  readonly value: string
  readonly label: string
}

const auto = (label: string): Option => ({ value: '', label })

const named = ({ id, name }: { id: string; name: string }): Option => ({ value: id, label: name || id })

interface ChoiceProps {
  regId: string
  label: string
  value: string
  options: readonly Option[]
  /** Shown if what was chosen can't be chosen any more. */
  placeholder?: string
  onChange(value: string): void
}

/** A drop-down list. The chief can enter any text, and knows the options by their names, so that is checked. */
function Choice({ onChange, ...props }: ChoiceProps) {
  const { label, options } = props
  const choose = (wanted: string) => {
    const chosen =
      options.find(({ value }) => value === wanted) ??
      options.find(option => option.label.toLowerCase() === wanted.trim().toLowerCase())
    if (chosen) return onChange(chosen.value)
    const offered = options.map(option => option.label).join(', ')
    return { ok: false, error: `${label} “${wanted}” can’t be chosen here. There are: ${offered}.` }
  }
  return <HudSelect {...props} surface="telemetry" width="100%" onChange={choose} />
}
