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

/** Where they list the servers that are reached without the proxy. */
const EXCEPTIONS: Readonly<Record<System, RegExp>> = {
  darwin: /ExceptionsList : <array> \{([^}]*)/,
  win32: /ProxyOverride\s+REG_SZ\s+(.*)/,
  linux: /proxy ignore-hosts \[(.*)\]/,
}

/**
 * The system's proxy for an address, in the form that Electron gives. Settings with a script for each address are left out, since only
 * a browser can run that.
 */
export async function resolveProxy(address: string): Promise<string> {
  const system: System = platform === 'darwin' || platform === 'win32' ? platform : 'linux'
  const [program, ...args] = TELLERS[system]
  try {
    const { stdout } = await promisify(execFile)(program, args, { windowsHide: true })
    const place = isExcepted(system, stdout, new URL(address).hostname) ? undefined : proxyIn(system, stdout)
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

/** Whether the system reaches a server without its proxy. A name also stands for all that end in it. */
export function isExcepted(system: System, told: string, hostname: string): boolean {
  const names = EXCEPTIONS[system].exec(told)?.[1]?.match(/[^\s;,']*[a-z.*][^\s;,']*/gi) ?? []
  return names.some(name => {
    const pattern = name
      .replace(/^\./, '')
      .replace(/[^\w*-]/g, '\\$&')
      .replaceAll('*', '.*')
    return new RegExp(`(?:^|\\.)${pattern}$`, 'i').test(hostname)
  })
}
