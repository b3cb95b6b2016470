import { useLayoutEffect, useState } from 'react'
import type { Task } from '../../../../../contract/index.ts'
import { readLiveText } from '../liveTexts.ts'
import type { Output } from './OutputSection.tsx'

interface Stream {
  readonly text: string
  readonly open: boolean
}

/** A task's text while a model writes it, and its stored result before and after. */
export function useLiveOutput({ id, status, result }: Task): Output {
  const running = status === 'running'
  const [stream, setStream] = useState<Stream>({ text: '', open: running })

  const [shownStatus, setShownStatus] = useState(status)
  if (status !== shownStatus) {
    setShownStatus(status)
    // The record may tell later than the stream that the task runs; what has been written by then stays.
    if (!running || !stream.open) setStream({ text: '', open: running })
  }

  useLayoutEffect(() => readLiveText(id, (text, done) => setStream({ text, open: !done })), [id])

  return { liveText: stream.text || (running ? '' : result), isStreaming: stream.open }
}
