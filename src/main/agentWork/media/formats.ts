const has = (bytes: Buffer, text: string, at: number) =>
  bytes.toString('latin1', at, at + text.length) === text

/** Whether this is a whole picture that pages can show, and not an error page or half a file. */
export function isImage(bytes: Buffer): boolean {
  if (has(bytes, '\x89PNG\r\n\x1a\n', 0)) return bytes.includes('IEND')
  if (has(bytes, '\xff\xd8\xff', 0)) return bytes.includes('\xff\xd9', 3, 'latin1')
  return has(bytes, 'RIFF', 0) && has(bytes, 'WEBP', 8)
}

/** What a picture is, whatever its file is called. */
export function imageType(bytes: Buffer): string {
  if (has(bytes, '\xff\xd8\xff', 0)) return 'image/jpeg'
  return has(bytes, 'WEBP', 8) ? 'image/webp' : 'image/png'
}

/** Whether this is MP3, with or without a title in front. */
export function isSpeech(bytes: Buffer): boolean {
  return has(bytes, 'ID3', 0) || (bytes.length > 1 && (bytes.readUInt16BE(0) & 0xffe0) === 0xffe0)
}

/** Whether this is a video: MP4, QuickTime, or Matroska with WebM. */
export function isValidVideoBuffer(bytes: Buffer): boolean {
  if (bytes.length < 8) return false
  return has(bytes, 'ftyp', 4) || has(bytes, 'moov', 4) || has(bytes, '\x1a\x45\xdf\xa3', 0)
}
