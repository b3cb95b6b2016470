import { app } from 'electron'

const SWITCHES = ['remote-debugging-port', 'remote-debugging-pipe']

/** With remote debugging any program could drive an installed application and read its user's data. */
export function refuseRemoteDebugging(): void {
  if (app.isPackaged && SWITCHES.some(name => app.commandLine.hasSwitch(name))) {
    throw new Error('DuvevOV does not start with remote debugging switched on. Start it without that option.')
  }
}
