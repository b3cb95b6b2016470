/** Sound as the transcriber takes it: one channel of 16 bits, so many samples a second. */
const RATE = 16_000
const BYTES_PER_MS = (RATE * 2) / 1000
const HEADER_BYTES = 44

export const msOf = (bytes: number): number => bytes / BYTES_PER_MS

export const bytesIn = (ms: number): number => Math.ceil(ms) * BYTES_PER_MS

export const silentSound = (ms: number): Buffer => Buffer.alloc(bytesIn(ms))

/** The samples of a WAV file of this kind; null of any other. */
export function samplesIn(wav: Buffer): Buffer | null {
  if (wav.toString('latin1', 0, 4) !== 'RIFF' || wav.toString('latin1', 8, 12) !== 'WAVE') return null
  let isOurs = false
  for (let at = 12; at + 8 <= wav.length; ) {
    const name = wav.toString('latin1', at, at + 4)
    const size = wav.readUInt32LE(at + 4)
    const content = wav.subarray(at + 8, at + 8 + size)
    if (name === 'data') return isOurs ? content.subarray(0, content.length & ~1) : null
    if (name === 'fmt ' && content.length >= 16) isOurs = content.subarray(0, 16).equals(FORMAT)
    at += 8 + size + (size % 2)
  }
  return null
}

/** The head of a sound file: uncompressed, one channel, samples a second, bytes a second, bytes and bits a sample. */
const FORMAT = Buffer.alloc(16)
FORMAT.writeUInt16LE(1, 0)
FORMAT.writeUInt16LE(1, 2)
FORMAT.writeUInt32LE(RATE, 4)
FORMAT.writeUInt32LE(RATE * 2, 8)
FORMAT.writeUInt16LE(2, 12)
FORMAT.writeUInt16LE(16, 14)

/** A sound file of all pieces, one after the other. */
export function wavOf(...pieces: readonly Buffer[]): Buffer {
  const length = pieces.reduce((sum, piece) => sum + piece.length, 0)
  const header = Buffer.alloc(HEADER_BYTES)
  header.write('RIFF', 0)
  header.writeUInt32LE(HEADER_BYTES - 8 + length, 4)
  header.write('WAVEfmt ', 8)
  header.writeUInt32LE(FORMAT.length, 16)
  FORMAT.copy(header, 20)
  header.write('data', 36)
  header.writeUInt32LE(length, 40)
  return Buffer.concat([header, ...pieces], HEADER_BYTES + length)
}
