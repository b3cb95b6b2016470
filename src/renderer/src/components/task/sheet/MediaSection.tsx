/*
 * Shows the files that belong to a media task: the generated picture, sound or video with a button
 * that reveals it in the file manager, and the picture a video starts from. Paths are turned into
 * URLs by `toTavikFileUrl` before an element loads them. A picture that fails to load is replaced
 * by a message, while a failing player stays in place and logs a warning. The text artifact is
 * just a button, and its caller decides what a press does.
 */
import { useState } from 'react'
import { toTavikFileUrl } from '../../../../shared/fileUrl.ts'
import { RegButton } from '../../../../shared/index.ts'
import { fileManagerName, openInFileManagerLabel } from '../../../lib/platform.ts'
import { basename } from '../../artifact/artifactPath.ts'
import { revealFile } from '../../artifact/revealFile.ts'
import type { Act } from './props.ts'
import { Section } from './Section.tsx'
import styles from './TaskDetailPanel.module.css'

type Media = 'image' | 'audio' | 'video'

/**
 * Each kind has an id of its own for the same button. These are identifiers and not wording: the
 * visible label comes from `openInFileManagerLabel`. The type demands an entry for each kind, so a
 * new one can't be forgotten.
 */
const REVEAL: Readonly<Record<Media, string>> = {
  video: 'taskDetail.open-in-finder',
  audio: 'taskDetail.open-in-finder-2',
  image: 'taskDetail.open-in-finder-3',
}

export function MediaSection({ path, kind, act }: { path: string; kind: Media; act: Act }) {
  return (
    <Section title={`Generated ${kind}`}>
      {kind === 'image' ? <Picture key={path} path={path} /> : <Player path={path} kind={kind} />}
      <div className={styles.file}>
        <span className="value">{basename(path)}</span>
        <RegButton
          regId={REVEAL[kind]}
          surface="taskDetail"
          className="button small"
          onClick={() => act(() => revealFile(path))}
        >
          {openInFileManagerLabel()}
        </RegButton>
      </div>
    </Section>
  )
}

/** The picture that is animated in a video. It is shown since the application may have chosen it. */
export const SourcePicture = ({ path }: { path: string }) => (
  <Section title="Picture to animate">
    <Picture key={path} path={path} alt={basename(path)} />
  </Section>
)

/**
 * `broken` is never set back here. Callers therefore pass the path as the key, which mounts a
 * fresh picture for another file; without it, one failure would hide the next picture too.
 */
function Picture({ path, alt = 'Generated' }: { path: string; alt?: string }) {
  const [broken, setBroken] = useState(false)
  if (!broken) {
    return (
      <img className={styles.picture} src={toTavikFileUrl(path)} alt={alt} onError={() => setBroken(true)} />
    )
  }
  return <p className="empty">IMAGE COULD NOT BE DISPLAYED. USE {fileManagerName().toUpperCase()} TO VIEW.</p>
}

function Player({ path, kind }: { path: string; kind: 'audio' | 'video' }) {
  const name = kind === 'video' ? '[Video]' : '[Audio]'
  const props = {
    src: toTavikFileUrl(path),
    controls: true,
    onError: () => console.warn(`${name} Failed to load:`, path),
  }
  // biome-ignore-start lint/a11y/useMediaCaption: what a model made has none
  return kind === 'video' ? (
    <video className={styles.video} {...props} />
  ) : (
    <audio className={styles.audio} {...props} />
  )
  // biome-ignore-end lint/a11y/useMediaCaption: what a model made has none
}

export function TextArtifact({ onClick }: { onClick(): unknown }) {
  return (
    <Section title="Artifact">
      <RegButton
        regId="taskDetail.preview-artifact"
        surface="taskDetail"
        className={`button ${styles.artifact}`}
        onClick={onClick}
      >
        <span className="badge">TXT</span>
        <span>VIEW ARTIFACT</span>
        <span>OPEN →</span>
      </RegButton>
    </Section>
  )
}
