import { app } from 'electron'
import { StartRefused } from './failure.ts'

const SWITCHES = ['remote-debugging-port', 'remote-debugging-pipe', 'inspect', 'inspect-brk']

/** With remote debugging any program could drive an installed application and read its user's data. */
export function refuseRemoteDebugging(): void {
  if (app.isPackaged && SWITCHES.some(name => app.commandLine.hasSwitch(name))) {
    throw new StartRefused(
      'DuvevOV does not start with remote debugging switched on. Start it without that option.',
    )
  }
}
