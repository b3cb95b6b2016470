import type { VideoRequest } from '../../../../contract/index.ts'
import { ExplainedError } from '../../../frame/errors/index.ts'
import { findNewestPicture } from '../../../records/artifacts/index.ts'
import { asksForAnimation, videoForm } from '../intents.ts'

/**
 * Adds length, shape and the picture to animate, as the request's words say. Drafts and later tries have them already,
 * and their words may be the model's, so those aren't read.
 */
export function withDetails<R extends VideoRequest>(request: R): R {
  if (request.durationSeconds !== undefined) return request
  const { instruction, aspectRatio, sourceImagePath = pictureFor(request) } = request
  const form = videoForm(instruction)
  return { ...request, ...form, aspectRatio: aspectRatio ?? form.aspectRatio, sourceImagePath }
}

function pictureFor({ instruction, projectId }: VideoRequest): string | undefined {
  if (!asksForAnimation(instruction)) return undefined
  const picture = findNewestPicture(projectId)
  if (picture) return picture
  throw new ExplainedError('There is no picture here to animate. Have one made first, then send this again.')
}
