/*
 * Draws the sheet for whichever file the shared value in openArtifact.ts holds; while that value
 * is null the sheet is closed. Title and facts come from the parts found in the file's own text,
 * and from the caller's origin where there are none. Content then draws text as Markdown or as one
 * block of code, and media from a tavik-file URL. The copy button and the body get the same
 * string, so what is copied is what is shown.
 */
import { type SyntheticEvent, useState } from 'react'
import { toTavikFileUrl } from '../../../shared/fileUrl.ts'
import { RegButton, useAction } from '../../../shared/index.ts'
import { Markdown } from '../../../shared/markdown/Markdown.tsx'
import { openInFileManagerLabel } from '../../lib/platform.ts'
import { inFull, shortTitle } from '../../lib/wording.ts'
import { CopyButton } from '../controls/CopyButton.tsx'
import { Facts } from '../controls/Facts.tsx'
import { Sheet } from '../layers/Sheet.tsx'
import styles from './ArtifactSheet.module.css'
import { basename } from './artifactPath.ts'
import { asCode } from './artifactText.ts'
import { closeArtifact, type OpenArtifact, useOpenArtifact } from './openArtifact.ts'
import { revealFile } from './revealFile.ts'

/** Shows the result that was opened with `openArtifact`. */
export function ArtifactSheet() {
  const artifact = useOpenArtifact()
  const reveal = useAction(revealFile)

  // These defaults serve the closed sheet: the Sheet is rendered even without an artifact, with
  // empty strings instead of a missing path or text.
  const { path = '', kind = 'text', text = '', parts, origin } = artifact ?? {}
  const { agent, createdAt, madeBy } = parts ?? { agent: origin?.agentName, createdAt: origin?.createdAt }
  const created = createdAt && inFull(createdAt)
  // For a stored result this is only what follows its result heading. Because of `??`, an empty
  // result stays empty and does not bring back the whole file with its head.
  const shown = parts?.result ?? text
  return (
    <Sheet
      open={artifact !== null}
      label="Artifact"
      width={640}
      closeId="artifact.close"
      marks={<span className="badge">{extensionOf(path) || kind}</span>}
      title={shortTitle(parts?.task ?? origin?.taskText ?? '') || basename(path)}
      workOf={parts?.agentId ?? origin?.agentId}
      about={<Facts of={[agent?.toUpperCase(), created, madeBy]} />}
      error={reveal.error}
      onClose={closeArtifact}
      buttons={
        <>
          {kind === 'text' && (
            <CopyButton
              regId="artifact.copy"
              surface="artifact"
              text={shown}
              markdown={isMarkdown(path) ? shown : undefined}
            >
              Copy text
            </CopyButton>
          )}
          <RegButton
            regId="artifact.reveal"
            surface="artifact"
            className="button"
            onClick={() => reveal.run(path)}
          >
            {openInFileManagerLabel()}
          </RegButton>
        </>
      }
    >
      {artifact && <Content key={path} {...artifact} text={shown} />}
    </Sheet>
  )
}

/**
 * "/out/Report.MD" gives "md"; "notes" and "/a.b/notes" give "", so callers need a fallback.
 */
const extensionOf = (path: string) => /\.(\w+)$/.exec(path)?.[1]?.toLowerCase() ?? ''
const isMarkdown = (path: string) => extensionOf(path) === 'md'

function Content({ path, kind, text }: OpenArtifact) {
  // The sheet keys Content by path, so a file that failed to load does not mark the next one as
  // broken.
  const [broken, setBroken] = useState(false)
  if (kind === 'text') {
    // Only text can be recognised as empty here, since openArtifact gives media an empty text too.
    if (!text.trim()) return <p className="empty">This file is empty.</p>
    return <Markdown text={isMarkdown(path) ? text : asCode(text, extensionOf(path) || 'text')} />
  }
  if (broken) {
    return <p className="empty">This file can’t be shown here; another program may open it.</p>
  }
  const props = {
    className: styles.media,
    src: toTavikFileUrl(path),
    onError: (_: SyntheticEvent) => setBroken(true),
  }
  if (kind === 'image') return <img {...props} alt={basename(path)} />
  // biome-ignore-start lint/a11y/useMediaCaption: what a model made has none
  return kind === 'video' ? <video {...props} controls /> : <audio {...props} controls />
  // biome-ignore-end lint/a11y/useMediaCaption: what a model made has none
}
