import { useLayoutEffect, useState } from 'react'
import type { Task } from '../../../../../contract/index.ts'
import { readLiveText } from '../liveTexts.ts'
import type { Output } from './OutputSection.tsx'

interface Stream {
  readonly text: string
  readonly open: boolean
}

/** The text of a task while a model writes it, and the stored result before and after that. */
export function useLiveOutput({ id, status, result }: Task): Output {
  const running = status === 'running'
  const [stream, setStream] = useState<Stream>({ text: '', open: running })

  const [shownStatus, setShownStatus] = useState(status)
  if (status !== shownStatus) {
    setShownStatus(status)
    // The record can say later than the stream that the task runs. What was written until then is kept.
    if (!running || !stream.open) setStream({ text: '', open: running })
  }

  useLayoutEffect(() => readLiveText(id, (text, done) => setStream({ text, open: !done })), [id])

  const stored = running ? '' : result
  // The stream can hold the beginning of an answer that has given way to another one.
  return { liveText: (!stream.open && stored) || stream.text || stored, isStreaming: stream.open }
}
