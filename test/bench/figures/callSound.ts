/*
 * Feeds an hour of captured sound through the frame parser and the lane that cuts it into files,
 * and compares this with writing the same amount of sound in ready pieces. Both sides use the same
 * `write`, so the difference is the parsing and cutting. The input is built once, in memory,
 * before the clock starts.
 */
import { writeFileSync } from 'node:fs'
import { createFrameParser } from '../../../src/main/speech/meetings/call/frames.ts'
import { createAppLane } from '../../../src/main/speech/meetings/call/lane.ts'
import { emptyHome } from '../../home.ts'
import { type Figure, timed } from '../figure.ts'

/**
 * An hour in frames of a tenth of a second.
 */
const FRAMES = 36_000
const FRAME_BYTES = 3200
/** Half a minute of speech. */
const SEGMENT_BYTES = 300 * FRAME_BYTES
const HEADER = Buffer.alloc(44)
/** How many bytes arrive at a time from a program's output. */
const CHUNK_BYTES = 64 * 1024

export default {
  name: 'An hour of a call’s sound, from the program that captures it to files of speech, against writing the files',
  limit: 1.5,
  rounds: 9,
  async prepare() {
    const home = emptyHome()
    // A text line with the byte count, then that many bytes of sound.
    const frame = Buffer.concat([Buffer.from(`AUD ${FRAME_BYTES}\n`), Buffer.alloc(FRAME_BYTES, 1)])
    const stream = Buffer.concat([
      Buffer.from('{"evt":"speechStart"}\n'),
      ...new Array<Buffer>(FRAMES).fill(frame),
    ])
    const sound = Buffer.alloc(FRAMES * FRAME_BYTES, 1)
    let written = 0
    // Names repeat after 100 files, so the disk doesn't fill up over the rounds.
    const write = (wav: Buffer) => writeFileSync(home.inside(`${written++ % 100}.wav`), wav)
    return {
      ours: () =>
        timed(async () => {
          const lane = createAppLane(
            () => 0,
            (_startOffsetMs, wav) => write(wav),
          )
          const read = createFrameParser(lane.speechStarts, lane.hear)
          // A frame with its line takes 3,209 bytes, so chunks of 65,536 usually end inside one
          // and the parser has to join the parts.
          for (let at = 0; at < stream.length; at += CHUNK_BYTES) read(stream.subarray(at, at + CHUNK_BYTES))
          // The stream has no event that ends the speech, so the lane is told here, within the
          // measured time.
          lane.flush()
        }),
      bare: () =>
        timed(async () => {
          for (let at = 0; at < sound.length; at += SEGMENT_BYTES)
            write(Buffer.concat([HEADER, sound.subarray(at, at + SEGMENT_BYTES)]))
        }),
      async end() {
        home.remove()
      },
    }
  },
} satisfies Figure
