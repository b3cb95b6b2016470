/*
 * Ties notifications, the badge, preferences and events to their channels. Only onNotifClicked is
 * a subscription; the others are requests.
 */
import { request, subscription } from './members.ts'

export const app = {
  sendNotification: request('app:sendNotification'),
  setBadgeCount: request('app:setBadgeCount'),
  onNotifClicked: subscription('app:notifClicked'),
}

export const prefs = {
  get: request('prefs:getAppPref'),
  set: request('prefs:setAppPref'),
}

export const events = {
  list: request('event:list'),
  clear: request('event:clear'),
}
