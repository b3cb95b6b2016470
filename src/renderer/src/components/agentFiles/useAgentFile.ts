import { useCallback, useEffect, useRef, useState } from 'react'
import { messageOf, useLatest } from '../../../shared/index.ts'
import { editableFiles, isDirty } from './files.ts'

const CONFLICT =
  'This file changed on disk since you opened it — likely pulled in from your notes vault. Save was refused so that edit isn’t lost. Click RELOAD to see the latest version, then reapply your changes.'

interface FileState {
  readonly file: string
  readonly content: string
  /** The text on disk when it was last read or saved; null for a file that wasn't there. */
  readonly baseline: string | null
  readonly reading: boolean
  readonly saving: boolean
  /** The text has been stored, and nothing has happened to it since. */
  readonly saved: boolean
  /** What went wrong last, as a sentence. */
  readonly notice: string | null
  /** The user's own text that was never saved, where the one from disk has taken its place. */
  readonly setAside: string
}

/** What was set aside, by agent and file: it outlives a look at another file, agent or view. */
const unsaved = new Map<string, string>()
const place = (agentId: string, file: string) => `${agentId}/${file}`

const opening = (agentId: string, file: string): FileState => ({
  file,
  content: '',
  baseline: null,
  reading: true,
  saving: false,
  saved: false,
  notice: null,
  setAside: unsaved.get(place(agentId, file)) ?? '',
})

/** One of an agent's files in the user's hands. */
export function useAgentFile(agentId: string) {
  const [state, setState] = useState(() => opening(agentId, editableFiles()[0] ?? ''))
  const latest = useLatest(state)
  /** The newest reading. What was asked before it belongs to a file or a text that is gone from the editor. */
  const reading = useRef<Promise<void>>(undefined)

  /** Something else takes the editor's place. */
  const leave = useCallback(() => {
    const { file, content, baseline, reading, setAside } = latest.current
    const own = !reading && isDirty(baseline ?? '', content) ? content : ''
    unsaved.set(place(agentId, file), together(setAside, own))
  }, [agentId, latest])

  const read = useCallback(
    (start: (last: FileState) => FileState) => {
      const { file } = start(latest.current)
      const mine = readFile(agentId, file).then(found => {
        if (reading.current !== mine) return
        setState(last => ({ ...last, ...found, setAside: ownText(last, found.baseline), reading: false }))
      })
      reading.current = mine
      setState(start)
      return mine
    },
    [agentId, latest],
  )

  useEffect(() => {
    void read(last => opening(agentId, last.file))
    return () => {
      leave()
      reading.current = undefined
    }
  }, [agentId, read, leave])

  function open(file: string) {
    if (file === latest.current.file) return reading.current
    leave()
    return read(() => opening(agentId, file))
  }

  async function save() {
    const { file, content, baseline } = latest.current
    if (latest.current.saving) return
    if (latest.current.reading) return { ok: false, error: `${file} is still being read. Try again.` }
    const since = reading.current
    setState(last => ({ ...last, saving: true, saved: false, notice: null }))
    const notice = await window.tavik.agentFiles
      .adminWrite(agentId, file, content, baseline)
      .then(() => null, refusal(file))
    if (reading.current === since) {
      setState(last => ({ ...last, saving: false, notice, ...(!notice && stored(last, content)) }))
    }
    if (notice) return { ok: false, error: notice }
  }

  return {
    ...state,
    changed: isDirty(state.baseline ?? '', state.content),
    type: (content: string) => setState(last => ({ ...last, content })),
    /** Done once the file can be read in the editor. */
    open,
    reload: () => read(last => ({ ...last, reading: true, saving: false, saved: false })),
    save,
    discardSetAside: () => setState(last => ({ ...last, setAside: '' })),
  }
}

/** Once the file holds all of what was set aside, nothing of the user's is missing. */
const stored = ({ setAside }: FileState, content: string) => ({
  baseline: content,
  saved: true,
  setAside: content.includes(setAside.trim()) ? '' : setAside,
})

const readFile = (agentId: string, file: string) =>
  window.tavik.agentFiles.adminRead(agentId, file).then(
    text => ({ content: text, baseline: text, notice: null }),
    error => {
      const message = messageOf(error)
      const notice = message.startsWith('File not found')
        ? `${file} is not on disk. Saving will create it.`
        : `Could not read ${file}: ${message}`
      return { content: '', baseline: null, notice }
    },
  )

const refusal = (file: string) => (error: unknown) => {
  const message = messageOf(error)
  if (message.includes('EXTERNAL_CHANGE')) return CONFLICT
  return `Could not save ${file}: ${message || 'unknown error'}`
}

/** Reading again drops what the user wrote, unless the file was changed elsewhere too: then both texts stay. */
function ownText({ content, baseline, notice, setAside }: FileState, onDisk: string | null): string {
  const changedTwice = isDirty(baseline ?? '', content) && (notice === CONFLICT || onDisk !== baseline)
  return together(...[setAside, changedTwice ? content : ''].filter(text => text !== onDisk))
}

const together = (...texts: readonly string[]) => texts.filter(Boolean).join('\n\n')
