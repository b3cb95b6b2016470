export interface TavikFileResponse {
  readonly status: 200 | 206
  readonly headers: Readonly<Record<string, string>>
  readonly body: Buffer
}

/** The answer to a request for a whole file or, as players ask when they seek, for one range of it. */
export function buildTavikFileResponse(
  content: Buffer,
  mimeType: string,
  rangeHeader: string | null,
): TavikFileResponse {
  const total = content.length
  const range = /bytes=(\d*)-(\d*)/.exec(rangeHeader ?? '')
  if (!range) return answer(200, content, mimeType)

  const [, first = '', last = ''] = range
  const isSuffix = first === '' && last !== ''
  const start = isSuffix ? Math.max(0, total - Number(last)) : Number(first)
  const end = isSuffix || last === '' ? total - 1 : Math.min(Number(last), total - 1)
  const part = start > end ? content.subarray(0, 0) : content.subarray(start, end + 1)
  return answer(206, part, mimeType, { 'Content-Range': `bytes ${start}-${end}/${total}` })
}

function answer(
  status: 200 | 206,
  body: Buffer,
  mimeType: string,
  more: Record<string, string> = {},
): TavikFileResponse {
  const headers = {
    'Content-Type': mimeType,
    ...more,
    'Content-Length': String(body.length),
    'Accept-Ranges': 'bytes',
  }
  return { status, headers, body }
}
