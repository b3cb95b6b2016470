/*
 * Groups the channels for speech, wake control and conversation into three objects. In each,
 * requests and reports go out, while members made with `latest` take the handlers for what comes
 * in.
 */
import { latest, report, request } from './members.ts'

/**
 * The prefix doesn't follow from the object: some members use `chief:` channels. `orbPtt` reports
 * on `voice:orbPtt`, but `onOrbPtt` listens on `chief:orbPtt`, so they are not two ends of one
 * channel. The text given with `onPttTrigger` says that registering clears prior listeners, so a
 * second registration replaces the first.
 */
export const voice = {
  getConfig: request('voice:getConfig'),
  setConfig: request('voice:setConfig'),
  speakStreamStart: request('voice:speakStreamStart'),
  speakStreamText: request('voice:speakStreamText'),
  speakStreamEnd: request('voice:speakStreamEnd'),
  speakStreamCancel: request('voice:speakStreamCancel'),
  onModeChanged: latest('voice:modeChanged'),
  testTTS: request('voice:testTTS'),
  speak: request('voice:speak'),
  stt: request('voice:stt'),
  pttState: report('voice:pttState'),
  sessionState: report('voice:sessionState'),
  onPttTrigger: latest(
    'chief:pttTrigger',
    '[TTS:listener] onPttTrigger registered (prior listeners cleared, now 1)',
  ),
  onTtsDone: latest('chief:ttsDone'),
  onOrbPtt: latest('chief:orbPtt'),
  orbPtt: report('voice:orbPtt'),
  micLevels: report('voice:micLevels'),
  activeSession: report('chief:activeSession'),
  connectProvider: request('voice:connectProvider'),
  fetchVoices: request('voice:fetchVoices'),
}

/**
 * Arming, disarming and status are requests; a detection is only reported.
 */
export const wake = {
  arm: request('wake:arm'),
  disarm: request('wake:disarm'),
  status: request('wake:status'),
  detected: report('wake:detected'),
  onRun: latest('wake:run'),
  onStop: latest('wake:stop'),
  onArmedChanged: latest('wake:armedChanged'),
}

/**
 * `phase` is the only request here. The other outgoing members are reports, so a caller that needs
 * an answer has to use `phase`.
 */
export const conversation = {
  speechStart: report('conversation:speechStart'),
  speechEnd: report('conversation:speechEnd'),
  transcript: report('conversation:transcript'),
  replyStart: report('conversation:replyStart'),
  replyEnd: report('conversation:replyEnd'),
  failed: report('conversation:failed'),
  phase: request('conversation:phase'),
  doorToggle: report('conversation:doorToggle'),
  onStartCapture: latest('conversation:startCapture'),
  onStopCapture: latest('conversation:stopCapture'),
  onDiscardCapture: latest('conversation:discardCapture'),
  onSay: latest('conversation:say'),
  onOpened: latest('conversation:opened'),
  onClosed: latest('conversation:closed'),
  onAnnounce: latest('conversation:announce'),
}
