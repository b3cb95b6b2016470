import { describe, expect, it } from 'vitest'
import { mimeTypeForExtension } from './mimeTypes.ts'
import { pathUnderRoot, resolveTavikFileRequestPath } from './path.ts'
import { buildTavikFileResponse } from './response.ts'

describe('the range that a player asks for', () => {
  it.each([
    ['bytes=0-', 206, 'bytes 0-999/1000', 1000],
    ['bytes=-100', 206, 'bytes 900-999/1000', 100],
    ['bytes=-5000', 206, 'bytes 0-999/1000', 1000],
    ['bytes=500-5000', 206, 'bytes 500-999/1000', 500],
    ['bytes=0-0', 206, 'bytes 0-0/1000', 1],
    ['bytes=-', 206, 'bytes 0-999/1000', 1000],
    ['bytes=1000-', 206, 'bytes 1000-999/1000', 0],
    ['items=0-10', 200, undefined, 1000],
    [null, 200, undefined, 1000],
  ])('%s', (range, status, contentRange, length) => {
    const answer = buildTavikFileResponse(1000, 'audio/mpeg', range)
    const start = Number(contentRange?.match(/\d+/)?.[0] ?? 0)
    expect([answer.status, answer.headers['Content-Range']]).toEqual([status, contentRange])
    expect(answer.headers['Content-Length']).toBe(String(length))
    expect([answer.start, answer.end]).toEqual([start, start + length])
  })
})

describe('the file that an address names', () => {
  it.each([
    ['tavik-file://c/Users/user/DuvevOV/a%20b.png', 'win32', 'C:\\Users\\user\\DuvevOV\\a b.png'],
    ['tavik-file://nas/home/DuvevOV/a%20b.png', 'win32', '\\\\nas\\home\\DuvevOV\\a b.png'],
    ['tavik-file://users/user/DuvevOV/x.png', 'darwin', '/users/user/DuvevOV/x.png'],
  ])('%s', (url, platform, path) => {
    expect(resolveTavikFileRequestPath(url, platform)).toBe(path)
  })

  it.each([
    ['/users/u/DuvevOV/x.PNG', '/Users/u/DuvevOV/x.PNG'],
    ['/Users/u/DuvevOV/a/../../secret', null],
    ['/Users/u/DuvevOV2/x.png', null],
    ['/Users/u/DuvevOV', null],
  ])('%s is inside the root only when it really is', (path, expected) => {
    expect(pathUnderRoot('/Users/u/DuvevOV', path)).toBe(expected)
  })

  it('may lie on a drive that is the root itself', () => {
    expect(pathUnderRoot('/', '/x.png')).toBe('/x.png')
  })

  it('knows its type in any letter case', () => {
    expect([mimeTypeForExtension('.PNG'), mimeTypeForExtension('')]).toEqual([
      'image/png',
      'application/octet-stream',
    ])
  })
})
