import { useEffect, useRef } from 'react'
import type { Agent } from '../../../../contract/index.ts'
import { RegButton, RegField } from '../../../shared/index.ts'
import type { Palette } from '../../palette.ts'
import { ErrorLine } from '../controls/ErrorLine.tsx'
import { WorkButton } from '../controls/WorkButton.tsx'
import styles from './AgentFilesPanel.module.css'
import { editableFiles, fileHint } from './files.ts'
import { useAgentFile } from './useAgentFile.ts'

interface AgentFilesPanelProps {
  agent: Agent
  /** Its amber colours the notices. */
  C: Partial<Palette>
}

/** Lets the user read and edit an agent's private files. */
export function AgentFilesPanel({ agent, C }: AgentFilesPanelProps) {
  const { file, ...opened } = useAgentFile(agent.id)
  const panel = useRef<HTMLElement>(null)
  // The panel opens below a list that can be long, and the button in the list stays where it is.
  // biome-ignore lint/correctness/useExhaustiveDependencies: another agent's files are opened as well
  useEffect(() => {
    const { current } = panel
    current?.scrollIntoView?.({ block: 'nearest' })
    if (!current?.parentElement?.contains(document.activeElement)) return
    current.querySelector('textarea')?.focus({ preventScroll: true })
  }, [agent.id])
  const warning = { color: C.amber ?? '#f59e0b' }
  return (
    <section ref={panel} className={styles.panel} aria-label={`Private files of ${agent.name}`}>
      <h3 className="caption">PRIVATE FILES — {agent.name}</h3>
      <div className={styles.tabs}>
        {editableFiles().map(each => (
          <RegButton
            key={each}
            regId={`settings.agent-file-tab.${each}`}
            surface="settings"
            aria-pressed={each === file}
            title={opened.isWaiting(each) ? 'Not saved' : undefined}
            className={`button small ${styles.tab}`}
            onClick={() => opened.open(each)}
          >
            {`${each.replace('.md', '')}${opened.isWaiting(each) ? ' •' : ''}`}
          </RegButton>
        ))}
      </div>
      <p className={`second ${styles.line}`}>{fileHint(file)}</p>
      <RegField
        multiline
        regId="settings.agent-file-content"
        surface="settings"
        label={`The contents of ${file} for ${agent.name}`}
        className={`field ${styles.editor}`}
        spellCheck={false}
        readOnly={opened.reading}
        value={opened.content}
        onChange={event => opened.type(event.target.value)}
      />
      <div className={styles.row}>
        <RegButton regId="settings.reload-2" surface="settings" className="button" onClick={opened.reload}>
          RELOAD
        </RegButton>
        <WorkButton
          regId="settings.save-3"
          surface="settings"
          className={`button ${opened.changed ? 'primary' : ''}`}
          underWay={opened.saving}
          onClick={opened.save}
        >
          {opened.saving ? 'SAVING…' : 'SAVE'}
        </WorkButton>
        {opened.changed && !opened.reading && (
          <span className="caption" style={warning}>
            UNSAVED CHANGES
          </span>
        )}
        {opened.saved && !opened.changed && (
          <span className="caption" role="status">
            ✓ SAVED
          </span>
        )}
      </div>
      <ErrorLine ref={reveal} style={warning}>
        {opened.notice}
      </ErrorLine>
      {opened.setAside && (
        <>
          <div className={styles.row}>
            <p className={`second ${styles.line} ${styles.grow}`}>
              Your own version was not saved. Copy what you still need into the file above.
            </p>
            <RegButton
              regId="settings.agent-file-discard"
              surface="settings"
              className="button small"
              onClick={opened.discardSetAside}
            >
              Discard
            </RegButton>
          </div>
          <RegField
            multiline
            regId="settings.agent-file-set-aside"
            surface="settings"
            label={`Your unsaved version of ${file} for ${agent.name}`}
            className={`field ${styles.aside}`}
            readOnly
            value={opened.setAside}
          />
        </>
      )}
    </section>
  )
}

/** In a low window the line would stand below the edge. */
const reveal = (line: HTMLElement | null) => line?.scrollIntoView?.({ block: 'nearest' })
