/*
 * Brings together three independent requests: the usage per provider, the use per agent, and a
 * stored total for work that belongs to no listed agent. Each part is drawn as soon as its own
 * answer is there, so a slow provider doesn't hold up the agents. The last two are also read again
 * by useRefresh, and the wording of the figures comes from describeUsage.ts.
 */
import { useDeferredValue } from 'react'
import { USED_BY_OTHERS } from '../../../../../contract/agents.ts'
import type { Agent, TokenUse } from '../../../../../contract/index.ts'
import { DEFAULT_WS_ID } from '../../../../../contract/workspace.ts'
import { ErrorLine, Icon, RegButton, useRequest } from '../../../../shared/index.ts'
import { useRefresh } from '../../../lib/useRefresh.ts'
import { counted, when } from '../../../lib/wording.ts'
import { InPieces } from '../../controls/InPieces.tsx'
import rows from '../rows.module.css'
import { ViewHead } from '../ViewHead.tsx'
import { ConsoleMenu } from './ConsoleMenu.tsx'
import styles from './DashboardView.module.css'
import { describeTokens } from './describeUsage.ts'
import { UsageRow } from './UsageRow.tsx'

/** Shows how much the models have been used, and by which agent. */
export function DashboardView() {
  // This one has no useRefresh: after the first request, the providers are asked again only when
  // the user presses the button.
  const usage = useRequest(() => window.tavik.dashboard.getUsage())
  const agents = useRequest(() => window.tavik.agents.listUse(DEFAULT_WS_ID))
  // Stays null when there is nothing to tell, and then the row for the others is left out.
  const others = useRequest(usedByOthers)
  useRefresh(agents.again, 5)
  useRefresh(others.again, 5)

  return (
    <>
      <ViewHead title="Dashboard">
        <RegButton
          regId="app.refresh-usage"
          surface="dashboard"
          label="Ask the providers again"
          className="icon-button"
          disabled={usage.underWay}
          onClick={usage.again}
        >
          <Icon name="restart" size={16} />
        </RegButton>
        <ConsoleMenu usage={usage.value ?? []} />
      </ViewHead>
      <div className={styles.body}>
        <h3 className="caption">Providers</h3>
        <ErrorLine className={rows.error}>{usage.error}</ErrorLine>
        {!usage.value && usage.underWay && <p className="empty">Asking the providers…</p>}
        {usage.value?.length === 0 && (
          <p className="empty">Add a provider in Settings, and what it has been used for is shown here.</p>
        )}
        <ul className={`plain ${styles.list}`}>
          {usage.value?.map(each => (
            <li key={each.providerId}>
              <UsageRow usage={each} />
            </li>
          ))}
        </ul>

        <h3 className="caption">Agents</h3>
        <ErrorLine className={rows.error}>{agents.error}</ErrorLine>
        {agents.value?.length === 0 && (
          <p className="empty">Add an agent with the plus at the left, and its work is counted here.</p>
        )}
        <ul className={`plain ${styles.list}`}>
          {agents.value && <AgentRows agents={agents.value} />}
          {others.value && (
            <li className={`${rows.row} ${styles.row}`}>
              <span className={rows.name}>Others</span>
              <span className={`${rows.line} ${styles.details}`}>
                {`${describeTokens(others.value)}deleted agents, and work before Kaelo was set up`}
              </span>
            </li>
          )}
        </ul>
      </div>
    </>
  )
}

/** How many agents are drawn at first, which is about as many as a window shows. */
const FIRST = 12

/**
 * The agents with what they have used. There can be hundreds, so those further down are drawn only after the view is
 * there.
 */
function AgentRows({ agents }: { agents: readonly Pick<Agent, 'id' | 'name' | 'meta'>[] }) {
  // The second argument counts only for the first render of this component, which is why it is
  // mounted only once the agents are there. With 300 agents, 12 rows are drawn first, and React
  // then renders all 300 at lower priority. When the agents change later, the rows drawn before
  // stay until the new ones are ready.
  const made = useDeferredValue(agents, agents.slice(0, FIRST))
  return (
    <InPieces className={styles.piece}>
      {made.map(({ id, name, meta }) => (
        <li key={id} className={`${rows.row} ${styles.row}`}>
          <span className={rows.name} dir="auto">
            {name}
          </span>
          <span className={rows.word}>{counted(meta.tasksCompleted, 'task')}</span>
          <span className={`${rows.line} ${styles.details}`}>
            {describeTokens(meta) +
              (meta.lastActiveAt ? `last at work ${when(meta.lastActiveAt)}` : 'not at work yet')}
          </span>
        </li>
      ))}
    </InPieces>
  )
}

/**
 * The total is stored as JSON under one preference. If it was never written, the text 'null' is
 * parsed instead, which gives null.
 */
async function usedByOthers(): Promise<TokenUse | null> {
  const used: TokenUse | null = JSON.parse((await window.tavik.prefs.get(USED_BY_OTHERS)) ?? 'null')
  // The description is empty only if no tokens were used and no answers went uncounted. So 0
  // tokens with 2 uncounted answers still gets a row, but 0 and 0 doesn't.
  return used && describeTokens(used) ? used : null
}
