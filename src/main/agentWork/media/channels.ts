/*
 * Links the application's messages about images, audio and video to the code that does the work.
 * Detection only judges a text, while generation goes through runMediaRequest for all three, told
 * apart by the kind passed in.
 */
import { handle, handleOk } from '../../frame/messages/index.ts'
import { sessionLog } from '../../frame/storage/index.ts'
import { draftGenerationPrompt } from './drafts.ts'
import { runMediaRequest } from './generation.ts'
import { detectAudioGenIntent, detectImageGenIntent, detectVideoGenIntent } from './intents.ts'
import { AUDIO, IMAGE, VIDEO } from './kinds.ts'

export function registerMediaHandlers(): void {
  handle('agent:detectImageIntent', text => {
    const isImage = detectImageGenIntent(text)
    // Only a hit is logged, with at most the first 60 characters of the text.
    if (isImage) sessionLog('IMAGE_GEN_DETECTED', { text: text.slice(0, 60) })
    return isImage
  })
  handleOk('agent:generateImage', request => runMediaRequest(IMAGE, request))
  handleOk('agent:draftGenerationPrompt', draftGenerationPrompt)
  handle('agent:detectAudioIntent', text => detectAudioGenIntent(text))
  handleOk('agent:generateAudio', request => runMediaRequest(AUDIO, request))
  handle('agent:detectVideoIntent', ({ text, recentImageArtifacts }) =>
    detectVideoGenIntent(text, recentImageArtifacts ?? []),
  )
  handleOk('agent:generateVideo', request => runMediaRequest(VIDEO, request))
}
