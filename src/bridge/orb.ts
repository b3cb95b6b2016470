import { type Installed, report, request, standing } from './members.ts'

/** The bridge of the orb's page. */
export const orb = {
  onStateChange: standing('chief:stateChange'),
  onPulse: standing('chief:pulse'),
  onPrefsChange: standing('overlay:prefsChange'),
  onFocusChange: standing('overlay:focusChange'),
  onTtsAudio: standing('chief:ttsAudio'),
  getPrefs: request('overlay:getPrefs'),
  requestResize: request('overlay:requestResize'),
  setIgnoreMouse: report('overlay:setIgnoreMouse'),
  getPosition: request('overlay:getPosition'),
  setWindowPosition: report('overlay:setWindowPosition'),
  dragEnd: report('overlay:dragEnd'),
  ttsPlaybackEnded: report('voice:ttsPlaybackEnded'),
  ttsLevels: report('overlay:ttsLevels'),
  ensureOnScreen: report('overlay:ensureOnScreen'),
  getIgnoreMouseState: request('overlay:getIgnoreMouseState'),
  orbPtt: report('voice:orbPtt'),
  conversationDoorToggle: report('conversation:doorToggle'),
  cockpitToggle: report('cockpit:toggle'),
}

export type OrbBridge = Installed<typeof orb>
