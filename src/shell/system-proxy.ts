import { execFile } from 'node:child_process'
import { promisify } from 'node:util'
import { platform } from './host.ts'

type System = 'darwin' | 'win32' | 'linux'

const INTERNET = String.raw`HKCU\Software\Microsoft\Windows\CurrentVersion\Internet Settings`

/** The programs that print the system's settings. */
const TELLERS: Readonly<Record<System, readonly [program: string, ...args: string[]]>> = {
  darwin: ['scutil', '--proxy'],
  win32: ['reg', 'query', INTERNET],
  linux: ['gsettings', 'list-recursively', 'org.gnome.system.proxy'],
}

/**
 * The system's proxy, in the form that Electron gives. Settings with a script for each address are left out, since only
 * a browser can run that.
 */
export async function resolveProxy(): Promise<string> {
  const system = platform as System
  const [program, ...args] = TELLERS[system] ?? TELLERS.linux
  try {
    const { stdout } = await promisify(execFile)(program, args, { windowsHide: true })
    const place = proxyIn(system, stdout)
    return place ? `PROXY ${place}` : 'DIRECT'
  } catch {
    // If there is no such program, there are no such settings.
    return 'DIRECT'
  }
}

/** The host and port of the proxy for encrypted connections. */
export function proxyIn(system: System, told: string): string | undefined {
  const find = (pattern: RegExp) => pattern.exec(told)?.[1]
  if (system === 'win32') {
    const isOn = find(/ProxyEnable\s+REG_DWORD\s+0x(\d)/) === '1'
    const servers = isOn ? find(/ProxyServer\s+REG_SZ\s+(\S+)/) : undefined
    return servers?.includes('=') ? /https=([^;]+)/.exec(servers)?.[1] : servers
  }
  const [isOn, host, port] =
    system === 'darwin'
      ? [find(/HTTPSEnable : (1)/), find(/HTTPSProxy : (\S+)/), find(/HTTPSPort : (\d+)/)]
      : [find(/proxy mode '(manual)'/), find(/proxy\.https host '(.+)'/), find(/proxy\.https port (\d+)/)]
  return isOn && host && `${host}:${port}`
}
