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
  /** When off, speech heard during a spoken reply is dropped. */
  readonly bargeInEnabled: boolean
}

/** Why a press on an orb wasn't heard, as the user reads it. */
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

/** What a level meter draws. */
export interface LevelEvent {
  readonly active: boolean
  /** From 0 to 1, lowest band first; empty when inactive. */
  readonly bands: readonly number[]
  readonly freqHz: number
  /** Minus infinity when inactive. */
  readonly gainDb: number
}

/** A piece of a reply's sound for the player. */
export interface TtsAudioChunk {
  /** One sentence, an MP3 file; empty in the marks at a reply's beginning and end. */
  readonly audioB64: string
  /** Nothing follows for this `seq`. */
  readonly last: boolean
  /** All that sounds stops at once, and from now on only this `seq` is played. */
  readonly cancel?: true
  /** What sounds stops where it is, or goes on from there. */
  readonly hold?: boolean
  readonly seq: number
}

/** How a text belongs to a reply that is being spoken, if it isn't its next piece: in place of all before, or beside it. */
export type Telling = 'anew' | 'aside'

export type ConversationPhase = 'closed' | 'open' | 'capturing' | 'thinking' | 'speaking'

export interface VoiceRequests {
  'voice:getConfig': () => VoiceConfig
  'voice:setConfig': (patch: Partial<VoiceConfig>) => VoiceConfig
  'voice:speakStreamStart': () => OkResult<
    { streamId: string },
    { error: 'VOICE_DISABLED' | 'NO_TTS_PROVIDER' }
  >
  'voice:speakStreamText': (streamId: string, text: string, telling?: Telling) => void
  /** Answers why nothing of it could be spoken, if that is so. */
  'voice:speakStreamEnd': (streamId: string) => string | undefined
  'voice:speakStreamCancel': (streamId: string) => void
  'voice:testTTS': (text: string, voice: string) => SuccessResult<{ audioB64: string }>
  'voice:speak': (text: string) => SuccessResult<{ deduped?: true }>
  'voice:stt': (
    audioB64: MediaText,
    mimeType: string,
    language?: string,
  ) => SuccessResult<{ transcript: string }>
  /** The shortcut for talking, as this system writes it; null where it couldn't be had. */
  'voice:talkKeys': () => string | null
  /** Whether there is somebody who turns speech into text. */
  'voice:canHear': () => OkResult
  /** The mode that an earlier version has stored, until the user has said whether it holds. */
  'voice:earlierMode': () => VoiceMode | null
  'voice:connectProvider': (provider: string, keyId: string, apiKey: string) => SuccessResult
  'voice:fetchVoices': () => SuccessResult<{ voices: VoiceOption[] }>
  'wake:arm': () => OkResult
  'wake:disarm': () => { ok: true }
  'wake:status': () => { armed: boolean }
  'conversation:phase': () => ConversationPhase
  /** Why the last press on the orb has opened the main window instead of the microphone. Told once. */
  'conversation:refusal': () => string | null
}

export interface VoiceReports {
  'voice:pttState': (active: boolean) => void
  /** Whether the page is there that listens, and has replies read aloud. */
  'voice:sessionState': (active: boolean) => void
  'voice:ttsPlaybackEnded': (seq: number) => void
  /** A spoken request has led to a question that only the main window can answer. */
  'voice:needsUser': () => void
  /** Nothing that is being turned into text is wanted any more. */
  'voice:dropSpeech': () => void
  'voice:orbPtt': (active: boolean) => void
  /** How loud the user speaks, while the microphone is open for it. */
  'voice:micLevels': (data: LevelEvent) => void
  /** Why the user wasn't heard, or can't hear the reply. Null once they try again. */
  'voice:notice': (notice: string | null) => void
  /** Which conversation the main window shows. */
  'chief:activeSession': (sessionId: string) => void
  'wake:detected': () => void
  /** The microphone is open for a conversation. */
  'conversation:listens': () => void
  'conversation:speechStart': () => void
  'conversation:speechEnd': (durationMs: number) => void
  'conversation:transcript': (text: string) => void
  /** Whether the chief has been told something that it will answer aloud. */
  'conversation:replyDue': (isDue: boolean) => void
  'conversation:replyStart': () => void
  'conversation:replyEnd': () => void
  /** What was said could not be turned into text. */
  'conversation:unread': (reason: string) => void
  'conversation:failed': (reason: string) => void
  'conversation:doorToggle': () => void
  /** Closes it, and never opens it. */
  'conversation:doorClose': () => void
}

/** "Stop!", and nothing besides. */
export interface CallToStop {
  readonly word: string
  /** What the user had said before, and wasn't sent yet. */
  readonly said: string
  /** It has silenced the chief. */
  readonly wasHeard: boolean
}

export interface VoicePushes {
  'voice:modeChanged': (change: { voiceMode: VoiceMode }) => void
  'chief:pttTrigger': () => void
  /** The reply has been heard, or was silenced. */
  'chief:ttsDone': () => void
  'chief:orbPtt': (pressed: boolean) => void
  'wake:run': () => void
  'wake:stop': () => void
  'wake:armedChanged': (status: { armed: boolean }) => void
  'conversation:startCapture': () => void
  'conversation:stopCapture': () => void
  'conversation:discardCapture': () => void
  /** `isUnheard`: it has ended a reply of which nothing was heard yet. */
  'conversation:say': (speech: { text: string; isUnheard: boolean }) => void
  /** It has ended before all was known that the user said; this is. */
  'conversation:keep': (unsent: { said: string; reason: string }) => void
  /** The user has called out that it should stop. */
  'conversation:stop': (call: CallToStop) => void
  /** Whether the user can't be heard, since the chief speaks. */
  'conversation:deaf': (isDeaf: boolean) => void
  'conversation:opened': () => void
  'conversation:closed': () => void
  'conversation:announce': (announcement: { reason: string }) => void
}
