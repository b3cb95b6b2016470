/*
 * Draws the editor for one agent's files: tabs, a hint, the text, and below it the buttons and
 * notices. The contents and their state come from `useAgentFile`, and typing, switching tabs,
 * saving and reloading go back to it, so the panel itself keeps no text. The field is locked while
 * a file is being read, which also hides the note on unsaved changes. A version that was set aside
 * appears in a second field, read-only, until it is discarded or the hook lets go of it.
 */
import { useEffect, useRef } from 'react'
import type { Agent } from '../../../../contract/index.ts'
import { readIn } from '../../../../contract/workOf.ts'
import { ErrorLine, RegButton, RegField } from '../../../shared/index.ts'
import type { Palette } from '../../palette.ts'
import { WorkButton } from '../controls/WorkButton.tsx'
import styles from './AgentFilesPanel.module.css'
import { editableFiles, fileHint } from './files.ts'
import { useAgentFile } from './useAgentFile.ts'

/**
 * The ids under which controls are registered, and by which tests and other callers find them.
 * `tab` is only a beginning: the file's name is added, as in `settings.agent-file-tab.Learn.md`.
 */
const CONTROLS = {
  tab: 'settings.agent-file-tab',
  content: 'settings.agent-file-content',
  reload: 'settings.reload-2',
  save: 'settings.save-3',
  close: 'settings.agent-files-close',
}

interface AgentFilesPanelProps {
  /**
   * The id decides whose files are opened, and the name is only shown, in the caption and the
   * labels.
   */
  agent: Pick<Agent, 'id' | 'name'>
  /** The panel's colours. Its notices are amber. */
  C: Partial<Palette>
  /**
   * Replaces the whole heading, including the agent's name, which the default puts in.
   */
  caption?: string
  /** The ids of its controls. They differ if the panel is shown in another tab. */
  controls?: typeof CONTROLS
  /** Files that can only be read. They come after those that can be edited. */
  readOnlyFiles?: readonly string[]
  /** The file that is shown first. */
  first?: string
  /**
   * Without it there is no close button.
   */
  onClose?(): void
}

/** Lets the user read and edit an agent's private files. */
export function AgentFilesPanel({
  agent,
  C,
  caption = `PRIVATE FILES — ${agent.name}`,
  controls = CONTROLS,
  readOnlyFiles = [],
  first,
  onClose,
}: AgentFilesPanelProps) {
  // `file` is the hook's choice, not a prop: `first` is only handed to it, and later the tabs
  // change it through `opened.open`. The rest stays together in `opened`, whose `open`,
  // `isWaiting` and `setAside` serve the tabs and the second field.
  const { file, ...opened } = useAgentFile(agent.id, first)
  // Locks the field and puts a caption in place of the save button. RELOAD stays, since the file
  // may still change on the disk.
  const isReadOnly = readOnlyFiles.includes(file)
  const panel = useRef<HTMLElement>(null)
  // The panel opens below a list that can be long, and the button in the list stays where it is.
  // biome-ignore lint/correctness/useExhaustiveDependencies: another agent's files are opened as well
  useEffect(() => {
    const { current } = panel
    // `nearest` leaves the page where it is if the panel is already in full view. The second `?.`
    // is for a DOM without this method, as in tests.
    current?.scrollIntoView?.({ block: 'nearest' })
    // The focus moves only if it is already beside or in the panel, for example on a button in the
    // same parent. Someone who is writing elsewhere on the page isn't pulled away.
    if (!current?.parentElement?.contains(document.activeElement)) return
    // The first textarea is the editor, as the field for the version set aside comes after it. The
    // line above has done the scrolling, and a second one by the browser could undo it.
    current.querySelector('textarea')?.focus({ preventScroll: true })
  }, [agent.id])
  // `C` may lack the colour, as with `{}`, and then the style sheet's variable is used. The note
  // on unsaved changes and the notice below the buttons share it.
  const warning = { color: C.amber ?? 'var(--amber)' }
  return (
    <section
      ref={panel}
      className={styles.panel}
      data-tvk-work-of={agent.id}
      data-keeps-texts
      aria-label={`Private files of ${agent.name}`}
    >
      <div className={styles.row}>
        <h3 className={`caption ${styles.grow}`}>{caption}</h3>
        {onClose && (
          <RegButton
            regId={controls.close}
            surface="settings"
            label={`Close the files of ${agent.name}`}
            className="icon-button"
            onClick={onClose}
          >
            ✕
          </RegButton>
        )}
      </div>
      <div className={styles.tabs}>
        {[...editableFiles(), ...readOnlyFiles].map(each => (
          <RegButton
            key={each}
            regId={`${controls.tab}.${each}`}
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
      <p className={`second ${styles.line}`}>
        {fileHint(file)}
        {readIn(opened.content, []).length > 0 && KEEPS_REST}
      </p>
      <RegField
        multiline
        regId={controls.content}
        surface="settings"
        label={`The contents of ${file} for ${agent.name}`}
        className={`field ${styles.editor}`}
        spellCheck={false}
        readOnly={opened.reading || isReadOnly}
        value={opened.content}
        onChange={event => opened.type(event.target.value)}
      />
      <div className={styles.row}>
        <RegButton regId={controls.reload} surface="settings" className="button" onClick={opened.reload}>
          RELOAD
        </RegButton>
        {isReadOnly ? (
          <span className="caption">READ-ONLY</span>
        ) : (
          <WorkButton
            regId={controls.save}
            surface="settings"
            className={`button ${opened.changed ? 'primary' : ''}`}
            underWay={opened.saving}
            onClick={opened.save}
          >
            {opened.saving ? 'SAVING…' : 'SAVE'}
          </WorkButton>
        )}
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

/**
 * Follows the file's hint in the same paragraph, hence the space at its start. It is there only
 * while `readIn` finds something in the text in the editor, so it can come and go as the user
 * types.
 */
const KEEPS_REST =
  ' “<!-- work of … -->” keeps the rest of its line from providers that may not read the named agent’s work.'

/** Scrolls a line into sight, which would lie below the edge of a low window. */
const reveal = (line: HTMLElement | null) => line?.scrollIntoView?.({ block: 'nearest' })
