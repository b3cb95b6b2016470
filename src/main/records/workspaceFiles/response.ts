export interface TavikFileResponse {
  readonly status: 200 | 206
  readonly headers: Readonly<Record<string, string>>
  /** The first byte of the body, and the one after its last. */
  readonly start: number
  readonly end: number
}

/** The answer to a request for a file of this size, or for a range of it. Players ask for ranges when they seek. */
export function buildTavikFileResponse(
  total: number,
  mimeType: string,
  rangeHeader: string | null,
): TavikFileResponse {
  const range = /bytes=(\d*)-(\d*)/.exec(rangeHeader ?? '')
  if (!range) return answer(200, 0, total, mimeType)

  const [, first = '', last = ''] = range
  const isSuffix = first === '' && last !== ''
  const start = isSuffix ? Math.max(0, total - Number(last)) : Number(first)
  const lastByte = isSuffix || last === '' ? total - 1 : Math.min(Number(last), total - 1)
  const end = Math.max(start, lastByte + 1)
  return answer(206, start, end, mimeType, { 'Content-Range': `bytes ${start}-${lastByte}/${total}` })
}

function answer(
  status: 200 | 206,
  start: number,
  end: number,
  mimeType: string,
  more: Record<string, string> = {},
): TavikFileResponse {
  const headers = {
    'Content-Type': mimeType,
    ...more,
    'Content-Length': String(end - start),
    'Accept-Ranges': 'bytes',
  }
  return { status, headers, start, end }
}
