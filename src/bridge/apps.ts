/*
 * Ties scanning, listing, registering and locating apps to request channels.
 */
import { request } from './members.ts'

export const apps = {
  scan: request('apps:scan'),
  library: request('apps:library'),
  registerManual: request('apps:registerManual'),
  locate: request('apps:locate'),
}
