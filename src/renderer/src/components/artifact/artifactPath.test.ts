/*
 * Checks that a Unix and a Windows path each give the expected name and URL, with special
 * characters encoded only in the URL.
 */
import { expect, test } from 'vitest'
import { toTavikFileUrl } from '../../../shared/fileUrl.ts'
import { basename } from './artifactPath.ts'

test.each([
  ['/home/ada/a b#1/ü.png', 'tavik-file://home/ada/a%20b%231/%C3%BC.png', 'ü.png'],
  ['C:\\Users\\Ada\\a b.png', 'tavik-file://C/Users/Ada/a%20b.png', 'a b.png'],
])('%s', (path, url, name) => {
  expect(toTavikFileUrl(path)).toBe(url)
  expect(basename(path)).toBe(name)
})
