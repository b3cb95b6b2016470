import type { OkResult, SuccessResult } from './results.ts'
import type { MediaText } from './texts.ts'

export type VoiceMode = 'off' | 'ptt' | 'conversational'

export interface VoiceConfig {
  readonly voiceMode: VoiceMode
  readonly voiceEnabled: boolean
  readonly voiceProviderId: string
  readonly voiceApiKeyId: string
  readonly sttProviderId: string
  readonly sttApiKeyId: string
  readonly voiceCharacterId: string
  readonly pttEnabled: boolean
  readonly wakeEnabled: boolean
  readonly conversationTimeout: number
  readonly speakAllReplies: boolean
  /** If false, speech is ignored while a reply is read aloud. */
  readonly bargeInEnabled: boolean
}

/** The wake phrase as the user reads it. Detection recognises the spoken phrase with a model of its own. */
export const WAKE_PHRASE = 'Hey Kaelo'

/** The title of a notification, whose text says why. */
export const WAKE_OFF = `“${WAKE_PHRASE}” is off`

/** Why a press on the orb had no effect, as sentences for the user. */
export const REFUSALS = {
  'voice-mode-off': 'Voice is off, so Kaelo can’t hear you. Switch it on in Settings → Sound.',
  'voice-mode-ptt':
    'Hold the orb while you speak to Kaelo. For a conversation without holding it, choose “Conversational” in Settings → Sound.',
  'meeting-recording':
    'A meeting is being recorded, so Kaelo doesn’t listen. Type your message, or end the meeting.',
  'no-page': 'Kaelo can hear you now. Hold the orb again while you speak.',
} as const

export type Refusal = keyof typeof REFUSALS

export interface VoiceOption {
  readonly voice_id: string
  readonly name: string
  readonly description: string | null
  readonly category: string
}

/** The values that a level meter shows. */
export interface LevelEvent {
  readonly active: boolean
  /** The loudness of each band from 0 to 1, the lowest first; empty if inactive. */
  readonly bands: readonly number[]
  readonly freqHz: number
  /** Minus infinity if inactive. */
  readonly gainDb: number
}

/** A part of a spoken reply, for the player. */
export interface TtsAudioChunk {
  /** A sentence as MP3. It is empty in the messages for a reply's beginning and end. */
  readonly audioB64: string
  /** Set if nothing follows for this `seq`. */
  readonly last: boolean
  /** Stops all sound at once. From now on, only this `seq` is played. */
  readonly cancel?: true
  /** Pauses the sound, or lets it go on. */
  readonly hold?: boolean
  readonly seq: number
}

/**
 * How a text belongs to a reply that is being read aloud. Usually it is the next piece; "anew" replaces everything
 * before, and "aside" is said in addition.
 */
export type Telling = 'anew' | 'aside'

export type ConversationPhase = 'closed' | 'open' | 'capturing' | 'thinking' | 'speaking'

export interface VoiceRequests {
  'voice:getConfig': () => VoiceConfig
  'voice:setConfig': (patch: Partial<VoiceConfig>) => VoiceConfig
  'voice:speakStreamStart': () => OkResult<
    { streamId: string },
    { error: 'VOICE_DISABLED' | 'NO_TTS_PROVIDER' | 'MEETING_MODE_ACTIVE' }
  >
  'voice:speakStreamText': (streamId: string, text: string, telling?: Telling, workOf?: string) => void
  /** Answers why nothing could be spoken, if that is so. */
  'voice:speakStreamEnd': (streamId: string) => string | undefined
  'voice:speakStreamCancel': (streamId: string) => void
  'voice:testTTS': (text: string, voice: string) => SuccessResult<{ audioB64: string }>
  'voice:speak': (text: string) => SuccessResult<{ deduped?: true }>
  'voice:stt': (
    audioB64: MediaText,
    mimeType: string,
    language?: string,
  ) => SuccessResult<{ transcript: string }>
  /** The shortcut for talking, as this system writes it. Null if another application has it. */
  'voice:talkKeys': () => string | null
  /** Whether there is a service that can turn speech into text. */
  'voice:canHear': () => OkResult
  'voice:connectProvider': (provider: string, keyId: string, apiKey: string) => SuccessResult
  'voice:fetchVoices': () => SuccessResult<{ voices: VoiceOption[] }>
  'wake:arm': () => OkResult
  'wake:disarm': () => { ok: true }
  'wake:status': () => { armed: boolean }
  'conversation:phase': () => ConversationPhase
  /** Why the last press on the orb has opened the main window instead of the microphone. It is answered only once. */
  'conversation:refusal': () => string | null
}

export interface VoiceReports {
  'voice:pttState': (active: boolean) => void
  /** Whether the page is open that uses the microphone and has replies read aloud. */
  'voice:sessionState': (active: boolean) => void
  'voice:ttsPlaybackEnded': (seq: number) => void
  /** A spoken request has led to a question that can only be answered in the main window. */
  'voice:needsUser': () => void
  /** Recordings that are being turned into text are no longer needed. */
  'voice:dropSpeech': () => void
  'voice:orbPtt': (active: boolean) => void
  /** How loud the user is speaking, while the microphone is open. */
  'voice:micLevels': (data: LevelEvent) => void
  /** Why the user wasn't heard, or can't hear the reply. Null when they try again. */
  'voice:notice': (notice: string | null) => void
  /** The conversation that the main window shows. */
  'chief:activeSession': (sessionId: string) => void
  'wake:detected': () => void
  /** The microphone is open for a conversation. */
  'conversation:listens': () => void
  'conversation:speechStart': () => void
  'conversation:speechEnd': (durationMs: number) => void
  'conversation:transcript': (text: string) => void
  /** What was said while the chief couldn't be interrupted. */
  'conversation:aside': (text: string) => void
  /** Whether a spoken reply is still to come. */
  'conversation:replyDue': (isDue: boolean) => void
  'conversation:replyStart': () => void
  'conversation:replyEnd': () => void
  /** Speech couldn't be turned into text. */
  'conversation:unread': (reason: string) => void
  'conversation:failed': (reason: string) => void
  'conversation:doorToggle': () => void
  /** Closes the conversation. Unlike a click on the orb, this never opens one. */
  'conversation:doorClose': () => void
}

/** The user has said "Stop!" */
export interface CallToStop {
  /** It can say more than that, such as "Stop it now". */
  readonly word: string
  /** What the user has said before that, if it wasn't sent yet. */
  readonly said: string
  /** Whether this has silenced the chief. */
  readonly wasHeard: boolean
}

export interface VoicePushes {
  'voice:modeChanged': (change: { voiceMode: VoiceMode }) => void
  'chief:pttTrigger': () => void
  /** The reply has ended, or was silenced. */
  'chief:ttsDone': () => void
  'chief:orbPtt': (pressed: boolean) => void
  'wake:run': () => void
  'wake:stop': () => void
  'wake:armedChanged': (status: { armed: boolean }) => void
  'conversation:startCapture': () => void
  'conversation:stopCapture': () => void
  'conversation:discardCapture': () => void
  /** Sends what the user has said. With `isUnheard`, they hadn't heard anything of the last reply yet. */
  'conversation:say': (speech: { text: string; isUnheard: boolean }) => void
  /** The conversation has ended before all of the user's words were known. This is the whole text, which is kept. */
  'conversation:keep': (unsent: { said: string; reason: string }) => void
  /** The user has called that it should stop. */
  'conversation:stop': (call: CallToStop) => void
  /** Whether the chief is speaking and can't be interrupted, except by "Stop!" */
  'conversation:deaf': (isDeaf: boolean) => void
  'conversation:opened': () => void
  'conversation:closed': () => void
  'conversation:announce': (announcement: { reason: string }) => void
}
