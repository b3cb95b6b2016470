/*
 * Renders the workspace's location, its totals and a list of results that open when pressed. One
 * request yields both the totals and the list, so they change together. It runs again when the
 * limit grows, and when a refresh takes a cheap look that differs from the one stored with the
 * last list. Failures of opening the folder, opening a result and reading the list share one error
 * line, in that order of precedence.
 */
import { useEffect, useState } from 'react'
import type { ScopedArtifactSummary } from '../../../../../contract/index.ts'
import { fmtBytes } from '../../../../../contract/workspace.ts'
import { ErrorLine, RegButton, RegClickable, useAction, useRequest } from '../../../../shared/index.ts'
import {
  openInFileManagerLabel,
  workspaceArtifactsPathLabel,
  workspaceLocationLabel,
} from '../../../lib/platform.ts'
import { useRefresh } from '../../../lib/useRefresh.ts'
import { counted, shortTitle, when } from '../../../lib/wording.ts'
import { openArtifact } from '../../artifact/openArtifact.ts'
import { Older, PIECE } from '../Older.tsx'
import rows from '../rows.module.css'
import { ViewHead } from '../ViewHead.tsx'
import styles from './WorkspaceView.module.css'

/** Finds out whether something has changed. If not, the whole list needn't be read again. */
async function look() {
  const { getStats, listAllArtifacts } = window.tavik.workspaceFs
  return { stats: await getStats(), newest: await listAllArtifacts(1) }
}

/** Shows where the workspace lies, and the results of the agents' tasks in it. */
export function WorkspaceView() {
  const { value: root } = useRequest(async () => (await window.tavik.workspaces.list()).activeRoot)
  // A total rather than an offset: asking for older results reads the list from its start again,
  // with PIECE more than are shown.
  const [limit, setLimit] = useState(PIECE)
  const { value, error, again } = useRequest(async () => {
    // Has to come before the list is read. If a result arrives between the two calls, the stored
    // look is the older one, so the next refresh sees a difference and reads again. In the
    // opposite order, the look would already include that result and the list would go on lacking
    // it.
    const seen = await look()
    const results = await window.tavik.workspaceFs.listAllArtifacts(limit)
    // Fewer results than asked for means that there are no more. If exactly `limit` come back, the
    // end isn't known yet, so older ones are still offered; the next, longer request then settles
    // it.
    return { seen, results, isWhole: results.length < limit }
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: the list stays until the longer one is there
  useEffect(() => void again(), [limit, again])
  useRefresh(async () => {
    // A failed look becomes null, which never equals a stored look. So the full request runs and
    // can report the failure through `error`, instead of the refresh rejecting.
    const now = await look().catch(() => null)
    // Compared as text, since each look builds new objects that `!==` would always call different.
    // Before the first answer, the right side is undefined, which also leads to a read.
    if (JSON.stringify(now) !== JSON.stringify(value?.seen)) await again()
  }, 5)
  const results = value?.results
  const stats = value?.seen.stats
  const folder = useAction(() => window.tavik.workspaceFs.openFolder())
  const artifact = useAction(openArtifact)

  return (
    <>
      <ViewHead title="Workspace">
        <RegButton
          regId="app.open-in-finder-2"
          surface="workspace"
          className="button small"
          onClick={() => folder.run()}
        >
          {openInFileManagerLabel()}
        </RegButton>
      </ViewHead>
      <dl className={styles.places}>
        <dt className="caption">Folder</dt>
        <dd className="value">{workspaceLocationLabel(root)}</dd>
        <dt className="caption">Results</dt>
        <dd className="value">{workspaceArtifactsPathLabel(root, false)}</dd>
        <dt className="caption">Kept</dt>
        <dd className="value">
          {stats && (
            <>
              {counted(stats.artifactCount, 'entry', 'entries')}, {fmtBytes(stats.artifactBytes)} ·{' '}
              {counted(stats.logCount, 'log')}, {fmtBytes(stats.logBytes)}
            </>
          )}
        </dd>
      </dl>
      <ErrorLine className={rows.error}>{folder.error ?? artifact.error ?? error}</ErrorLine>
      {results?.length === 0 && (
        <p className={`empty ${rows.empty}`}>
          Dispatch a task in Telemetry: what your agents write, draw or record is kept here.
        </p>
      )}
      {results && results.length > 0 && (
        <ul className={`plain ${rows.list}`}>
          {results.map(result => (
            <li key={result.filePath}>
              <Result result={result} onOpen={() => artifact.run(result.filePath, result)} />
            </li>
          ))}
          {!value?.isWhole && (
            <Older
              key={results.length}
              regId="app.older-results"
              surface="workspace"
              onMore={() => setLimit(results.length + PIECE)}
            >
              Older results
            </Older>
          )}
        </ul>
      )}
    </>
  )
}

function Result({ result, onOpen }: { result: ScopedArtifactSummary; onOpen(): unknown }) {
  // A size from 1 to 1023 bytes reads "under 1 KB"; 0 and everything from 1024 on go to
  // `fmtBytes`. The file name stands in if the task text yields no title.
  const { filename, taskText, agentName, createdAt, sizeBytes } = result
  return (
    <RegClickable
      as="button"
      regId={`app.artifact.${filename}`}
      surface="workspace"
      className={rows.row}
      onClick={onOpen}
    >
      <span className={rows.name} dir="auto" data-tvk-work-of={result.agentId}>
        {shortTitle(taskText) || filename}
      </span>
      <span className={rows.word}>{when(createdAt)}</span>
      <span className={rows.line}>
        <bdi className={rows.who}>{agentName}</bdi> · {kindOf(result)} ·{' '}
        {sizeBytes > 0 && sizeBytes < 1024 ? 'under 1 KB' : fmtBytes(sizeBytes)}
      </span>
    </RegClickable>
  )
}

/**
 * The first flag that is set wins, in the order image, audio, video. Whatever has none of them is
 * called text.
 */
function kindOf({ isImage, isAudio, isVideo }: ScopedArtifactSummary): string {
  if (isImage) return 'image'
  if (isAudio) return 'audio'
  return isVideo ? 'video' : 'text'
}
