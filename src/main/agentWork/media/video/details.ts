import type { VideoRequest } from '../../../../contract/index.ts'
import { ExplainedError } from '../../../frame/errors/index.ts'
import { listPictures } from '../../../records/artifacts/index.ts'
import { USUAL_FORM, videoForm } from '../intents.ts'
import { pictureMeant } from './picture.ts'

type Asked = VideoRequest & { readonly refinementContext?: string }

/**
 * Adds length, shape and the picture to animate, as the request's words say. Drafts and later tries have them already,
 * and their words may be the model's, so those aren't read. When a draft is refined, the user can name another length
 * or shape.
 */
export function withDetails<R extends Asked>(request: R): R {
  const { instruction, durationSeconds, aspectRatio, sourceImagePath, refinementContext } = request
  if (refinementContext) return { ...request, ...videoForm(instruction) }
  if (durationSeconds !== undefined) return request
  return {
    ...request,
    ...USUAL_FORM,
    ...videoForm(instruction),
    ...(aspectRatio && { aspectRatio }),
    sourceImagePath: sourceImagePath ?? pictureFor(request),
  }
}

function pictureFor({ instruction, projectId, agentId }: VideoRequest): string | undefined {
  const picture = pictureMeant(instruction, listPictures(projectId), agentId)
  if (picture !== null) return picture?.filePath
  throw new ExplainedError(
    'There is no such picture here to animate. Have it made first, or name another one, then send this again.',
  )
}
