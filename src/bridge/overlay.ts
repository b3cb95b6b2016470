import { request, subscription } from './members.ts'

export const overlay = {
  getPrefs: request('overlay:getPrefs'),
  setPrefs: request('overlay:setPrefs'),
  resetPosition: request('overlay:resetPosition'),
  requestResize: request('overlay:requestResize'),
  getWindowState: request('overlay:getWindowState'),
  onStateChange: subscription('chief:stateChange'),
  onMicLevels: subscription('chief:micLevels'),
  onTtsLevels: subscription('chief:ttsLevels'),
  onConsoleInfo: subscription('overlay:consoleInfo'),
  getConsoleInfo: request('overlay:getConsoleInfo'),
  onPrefsChange: subscription('overlay:prefsChange'),
}
