const LINE_END = 10
const FRAME = Buffer.from('AUD ')
const MAX_AUD_FRAME_BYTES = 16_000
/** No message is this long, so what has come without a line's end is garbage and is dropped. */
const LONGEST_LINE = 64 * 1024

/** Reads what the capture program writes: lines of text, and between them frames of sound. */
export function createFrameParser(onLine: (line: string) => void, onFrame: (samples: Buffer) => void) {
  let rest: Buffer = Buffer.alloc(0)
  /** How long the frame is that comes next. */
  let wanted: number | null = null

  /** What has come in two pieces is joined up to its end, and no further: copying it all would take as long as the rest. */
  function push(chunk: Buffer): void {
    if (rest.length === 0) {
      read(chunk)
      return
    }
    const end = wanted === null ? chunk.indexOf(LINE_END) + 1 || chunk.length : wanted - rest.length
    const joined = Buffer.concat([rest, chunk.subarray(0, end)])
    rest = Buffer.alloc(0)
    read(joined)
    if (end < chunk.length) push(chunk.subarray(end))
  }

  function read(bytes: Buffer): void {
    let at = 0
    while (true) {
      if (wanted !== null) {
        if (bytes.length - at < wanted) break
        const frame = bytes.subarray(at, at + wanted)
        at += wanted
        wanted = null
        onFrame(frame)
        continue
      }
      const end = bytes.indexOf(LINE_END, at)
      if (end < 0) break
      const line = bytes.subarray(at, end)
      at = end + 1
      if (line.subarray(0, FRAME.length).equals(FRAME)) wanted = lengthIn(line)
      else onLine(line.toString())
    }
    const left = bytes.subarray(at)
    rest = wanted === null && left.length > LONGEST_LINE ? Buffer.alloc(0) : left
  }

  return push
}

/** Null if the line only looks like the head of a frame. Then the following bytes are read as lines. */
function lengthIn(header: Buffer): number | null {
  const length = Number.parseInt(header.toString('latin1', FRAME.length), 10)
  return length >= 0 && length <= MAX_AUD_FRAME_BYTES ? length : null
}
