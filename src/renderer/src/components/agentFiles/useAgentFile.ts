import { useCallback, useEffect, useRef, useState } from 'react'
import { FILE_CHANGED, NO_SUCH_FILE } from '../../../../contract/agents.ts'
import { messageOf, useLatest } from '../../../shared/index.ts'
import { asOnDisk, asTyped, editableFiles, isDirty } from './files.ts'

const CONFLICT =
  'This file changed on disk since you opened it — likely pulled in from your notes vault. Save was refused so that edit isn’t lost. Click RELOAD to see the latest version, then reapply your changes.'

interface FileState {
  readonly agentId: string
  readonly file: string
  readonly content: string
  /** The text on the disk when it was last read or saved; null if there was no file. */
  readonly baseline: string | null
  readonly reading: boolean
  readonly saving: boolean
  /** Whether the text was saved, and hasn't changed since. */
  readonly saved: boolean
  /** The last error, as a sentence. */
  readonly notice: string | null
  /** Text of the user that was never saved, and was replaced by the text on the disk. */
  readonly setAside: string
}

type Unsaved = Pick<FileState, 'content' | 'baseline' | 'setAside'>

const KEPT = 'tavik:agent-files'

/**
 * By agent and file: what the user has written and not saved. It is still there when they come back to the file, and
 * after a restart.
 */
const unsaved = new Map<string, Unsaved>(JSON.parse(localStorage.getItem(KEPT) ?? '[]'))
const place = (agentId: string, file: string) => `${agentId}/${file}`
const nothing: Unsaved = { content: '', baseline: null, setAside: '' }

function keepUnsaved(state: FileState): void {
  const { agentId, file, content, baseline, setAside } = state
  const at = place(agentId, file)
  if (isChanged(state)) unsaved.set(at, { content, baseline, setAside })
  else if (setAside) unsaved.set(at, { ...nothing, setAside })
  else if (!unsaved.delete(at)) return
  try {
    localStorage.setItem(KEPT, JSON.stringify([...unsaved]))
  } catch (error) {
    console.warn('[AgentFiles] What is unsaved lasts only as long as this page:', error)
  }
}

const opening = (agentId: string, file: string): FileState => ({
  agentId,
  file,
  ...(unsaved.get(place(agentId, file)) ?? nothing),
  reading: true,
  saving: false,
  saved: false,
  notice: null,
})

/** Lets the user edit one of an agent's files. */
export function useAgentFile(agentId: string, first = editableFiles()[0] ?? '') {
  const [state, setState] = useState(() => opening(agentId, first))
  const latest = useLatest(state)
  /**
   * The newest request to read a file. Answers to earlier ones are ignored, since the editor shows another file or text
   * by now.
   */
  const reading = useRef<Promise<void>>(undefined)

  useEffect(() => keepUnsaved(state), [state])

  const read = useCallback(
    (start: (last: FileState) => FileState, settle: typeof resumed) => {
      const { file } = start(latest.current)
      const mine = readFile(agentId, file).then(found => {
        if (reading.current !== mine) return
        setState(last => ({ ...settle(last, found), reading: false }))
      })
      reading.current = mine
      setState(start)
      return mine
    },
    [agentId, latest],
  )

  useEffect(() => {
    void read(last => opening(agentId, last.file), resumed)
    return () => {
      reading.current = undefined
    }
  }, [agentId, read])

  function open(file: string) {
    if (file === latest.current.file) return reading.current
    return read(() => opening(agentId, file), resumed)
  }

  async function save() {
    const { file, content, baseline } = latest.current
    if (latest.current.saving) return
    if (latest.current.reading) return { ok: false, error: `${file} is still being read. Try again.` }
    const since = reading.current
    const written = asOnDisk(content, baseline)
    setState(last => ({ ...last, saving: true, saved: false, notice: null }))
    const notice = await window.tavik.agentFiles
      .adminWrite(agentId, file, written, baseline)
      .then(() => null, refusal(file))
    if (reading.current === since) {
      setState(last => ({ ...last, saving: false, notice, ...(!notice && stored(last, written)) }))
    }
    if (notice) return { ok: false, error: notice }
  }

  return {
    ...state,
    changed: isChanged(state),
    /** Whether a file has text of the user that isn't saved. The open file doesn't count. */
    isWaiting: (file: string) => file !== state.file && unsaved.has(place(agentId, file)),
    type: (content: string) => setState(last => ({ ...last, content })),
    /** Settles when the editor shows the file. */
    open,
    reload: () => read(last => ({ ...last, reading: true, saving: false, saved: false }), replaced),
    save,
    discardSetAside: () => setState(last => ({ ...last, setAside: '' })),
  }
}

const isChanged = ({ baseline, content }: Unsaved) => isDirty(baseline ?? '', content)

type Found = Pick<FileState, 'content' | 'baseline' | 'notice'>

const replaced = (last: FileState, found: Found): FileState => ({
  ...last,
  ...found,
  setAside: ownText(last, found.content),
})

/**
 * The state when the user comes back to a file. They go on with their own text, unless the file has changed meanwhile.
 */
const resumed = (last: FileState, found: Found): FileState =>
  isChanged(last) && found.baseline === last.baseline
    ? { ...last, notice: found.notice }
    : replaced(last, found)

/** The state after saving. If the file now has the whole text that was set aside, that is no longer needed. */
const stored = ({ setAside }: FileState, written: string) => ({
  baseline: written,
  saved: true,
  setAside: asTyped(written).includes(setAside.trim()) ? '' : setAside,
})

const readFile = (agentId: string, file: string) =>
  window.tavik.agentFiles.adminRead(agentId, file).then(
    text => ({ content: asTyped(text), baseline: text, notice: null }),
    error => {
      const message = messageOf(error)
      const notice = message.startsWith(NO_SUCH_FILE)
        ? `${file} is not on disk. Saving will create it.`
        : `Could not read ${file}: ${message}`
      return { content: '', baseline: null, notice }
    },
  )

const refusal = (file: string) => (error: unknown) => {
  const message = messageOf(error)
  if (message.includes(FILE_CHANGED)) return CONFLICT
  return `Could not save ${file}: ${message || 'unknown error'}`
}

/** What the user has written and the file doesn't contain. */
const ownText = (last: FileState, onDisk: string): string =>
  [last.setAside, isChanged(last) ? last.content : '']
    .filter(text => text !== '' && text !== onDisk)
    .join('\n\n')
