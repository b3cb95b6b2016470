/*
 * Feeds made-up output of each system's settings program to the two parsers, to check which proxy
 * they find and which hosts they except. No program runs, because both functions take the printed
 * text as an argument.
 */
import { expect, test } from 'vitest'
import { isExcepted, proxyIn } from './system-proxy.ts'

const windows = (isOn: number, server: string) =>
  `\r\nHKEY_CURRENT_USER\\…\\Internet Settings\r\n    ProxyEnable    REG_DWORD    0x${isOn}\r\n    ProxyServer    REG_SZ    ${server}\r\n`
const mac =
  '<dictionary> {\n  HTTPEnable : 0\n  HTTPSEnable : 1\n  HTTPSPort : 8080\n  HTTPSProxy : proxy.example\n}'
/**
 * The empty `http` host stands first, so a pattern that took it for the `https` one would fail the
 * test.
 */
const gnome = (mode: string) =>
  `org.gnome.system.proxy mode '${mode}'\norg.gnome.system.proxy.http host ''\norg.gnome.system.proxy.https host 'proxy.example'\norg.gnome.system.proxy.https port 8080\n`

test.each([
  ['win32', windows(1, 'proxy.example:8080'), 'proxy.example:8080'],
  ['win32', windows(1, 'http=other:80;https=proxy.example:8080'), 'proxy.example:8080'],
  ['win32', windows(0, 'proxy.example:8080'), undefined],
  ['darwin', mac, 'proxy.example:8080'],
  ['darwin', mac.replace('HTTPSEnable : 1', 'HTTPSEnable : 0'), undefined],
  ['linux', gnome('manual'), 'proxy.example:8080'],
  ['linux', gnome('none'), undefined],
] as const)('the proxy of %s is read from %j', (system, told, place) => {
  expect(proxyIn(system, told)).toBe(place)
})

test.each([
  ['win32', '    ProxyOverride    REG_SZ    *.corp.example;<local>\r\n'],
  [
    'darwin',
    '  ExceptionsList : <array> {\n    0 : *.local\n    1 : *.corp.example\n  }\n  HTTPSEnable : 1\n',
  ],
  ['linux', "org.gnome.system.proxy ignore-hosts ['localhost', '127.0.0.0/8', 'corp.example']\n"],
] as const)('%s excepts servers of the company from its proxy', (system, told) => {
  // The last host contains the excepted name but doesn't end in it, so it checks that the pattern
  // is anchored at the end.
  const hosts = ['models.corp.example', 'api.example', 'models.corp.example.net']
  expect(hosts.filter(host => isExcepted(system, told, host))).toEqual(['models.corp.example'])
})
