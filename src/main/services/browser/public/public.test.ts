import { once } from 'node:events'
import { createServer, type IncomingMessage, request, type ServerResponse } from 'node:http'
import type { AddressInfo, Socket } from 'node:net'
import { gzipSync } from 'node:zlib'
import { expect, test, vi } from 'vitest'
import { linksIn } from './links.ts'
import { decodeEntities, extractReadable, isJsShell, plainText } from './readable.ts'

type Answer = (response: ServerResponse) => void
const answers = new Map<string, Answer>()
const server = createServer((request, response) => answers.get(request.url ?? '')?.(response))
await new Promise<void>(done => server.listen(0, '127.0.0.1', done))
server.unref()
vi.stubEnv('TAVIK_HOSTS', `site.example=127.0.0.1:${(server.address() as AddressInfo).port}`)
const { findWayOut, isBlockedAddress } = await import('../../../frame/http/index.ts')
const { refuseReason } = await import('./guard.ts')
const { openProxy } = await import('./proxy.ts')
const { readSources } = await import('./readSources.ts')

const at = (path: string) => `http://site.example${path}`
const serve = (path: string, body: string | Buffer, headers = {}, status = 200) =>
  answers.set(path, response => {
    response.writeHead(status, { 'content-type': 'text/html', ...headers }).end(body)
  })

test.each([
  ['127.0.0.1', true],
  ['100.64.0.1', true],
  ['172.15.0.1', false],
  ['172.31.0.1', true],
  ['223.255.255.255', false],
  ['224.0.0.1', true],
  ['::ffff:7f00:1', true],
  ['::ffff:8.8.8.8', false],
  ['fe80::1', true],
  ['fd00::1', true],
  ['2606:4700::1', false],
  ['site.example', true],
])('whether nothing may connect to %s: %s', (address, isBlocked) => {
  expect(isBlockedAddress(address)).toBe(isBlocked)
})

test.each([
  ['site', 'not a valid URL'],
  ['ftp://site.example/', "only http(s) is supported (got 'ftp')"],
  ['http://me:key@site.example/', 'URLs carrying credentials are refused'],
  ['http://LOCALHOST/', 'refusing a local/internal hostname'],
  ['http://printer.local./', 'refusing a local/internal hostname'],
  ['http://[::ffff:127.0.0.1]/', 'refusing a private or loopback address'],
  ['http://0x7f000001/', 'refusing a private or loopback address'],
  ['http://site.example/', null],
])('%s is refused with %j', async (url, reason) => {
  expect(await refuseReason(url)).toBe(reason)
})

test('a page’s text is what people read of it', () => {
  const page = `<title lang="en"> A &amp; B\n</title><nav>Menu</nav><script>"<article>"</script>
    <!-- <main> -->Top<article><h1>Lamps</h1><p>3 < 4&nbsp;&#8364;</p>and<br>more<svg><title>x</title></svg></article>
    <article>Second</article><article>Third</article>Below`
  expect(extractReadable(page)).toEqual({ title: 'A & B', text: 'Lamps\n3 < 4 €\nand\nmore\nSecond\nThird' })
  const shop = `<main><h1>Arden S</h1><form><b>68 €</b><select><option>1<option>2</select></form><p>A lamp for desks.</p>
    <h2>Others</h2><article>Arden M</article></main>`
  expect(extractReadable(shop).text).toBe('Arden S\n68 € A lamp for desks.\nOthers\nArden M')
  expect(decodeEntities('&lt;&#39;&#1114112;&#x27;&euro;')).toBe("<'&#x27;&euro;")
  expect(plainText('a  \n\n\n  b')).toBe('a\n  b')
  expect(isJsShell('<script></script><script>', 'x'.repeat(199))).toBe(true)
  expect(isJsShell('<script></script><scripts>', '')).toBe(false)
})

test('a page is read for its own text and its shop’s opening hours, wherever they stand', async () => {
  const post = `Lamps. ${'They shine. '.repeat(30)}`
  const comments = '<article>Nice!<footer>Ann</footer></article><article>Thanks.</article>'
  const hours = '<footer>Open from 7 to 12.</footer>'
  serve('/blog', `<div>${post}</div>${comments}${hours}`)
  serve('/long', `<main>${'x'.repeat(16_000)}</main>${hours}`)
  const shell = `<script></script><script></script><p>${post}</p><main>Loading…</main>${hours}`
  serve('/unwritten', shell)
  const render = async () => ({ ok: true, text: 'Written' }) as const
  const [blog, unwritten] = await readSources(['/blog', '/unwritten'].map(at), { render })
  expect(blog).toMatchObject({ text: `Nice!\nThanks.\n${post.trim()}\nOpen from 7 to 12.` })
  expect(unwritten).toMatchObject({ text: 'Written' })
  const [long] = await readSources([at('/long')])
  expect(long).toMatchObject({ text: expect.stringMatching(/x\n…\[truncated\]\nOpen from 7 to 12\.$/) })
})

test('of a page’s links, the next page and its headings come first, and only what leads elsewhere counts', () => {
  const page = `<script>"<a href='/never'>No</a>"</script><nav><a href="/">Home</a><a href="/prices?a=1&amp;b=2#top">Prices</a>
    <a href="#top">Up</a><a href="mailto:a@b.example">Write</a><a href=/empty><img></a></nav>
    <h2><a href='one'>Story <b>one</b></a></h2><a href="one">Read on</a><a href="https://b.example/two"><h3>Story two</h3></a>
    <a class="next" href="?page=2" rel="nofollow next">Older</a>`
  expect(linksIn(page, 'https://a.example/news/')).toEqual([
    { label: 'Older', url: 'https://a.example/news/?page=2' },
    { label: 'Story one', url: 'https://a.example/news/one' },
    { label: 'Story two', url: 'https://b.example/two' },
    { label: 'Prices', url: 'https://a.example/prices?a=1&b=2' },
  ])
})

test.each([
  '<script ',
  '<!--',
  '<',
  '<title ',
  '&#1',
  '</p',
  ' \t',
  '<a <article ',
  '<a href="',
  '<a href=b>',
  '<h1><a href=b>',
])('a page of nothing but %j holds nobody up', piece => {
  const start = performance.now()
  const page = piece.repeat(1_000_000 / piece.length)
  extractReadable(page)
  linksIn(page, 'https://a.example/')
  // If each piece were compared with every other, this would take minutes.
  expect(performance.now() - start).toBeLessThan(15_000)
})

test('each page is read by itself, in the order asked for', async () => {
  const latin = Buffer.from('<p>caf\xe9 \x80</p>', 'latin1')
  serve('/old', latin, { 'content-type': 'text/html; charset=iso-8859-1' })
  serve('/japanese', Buffer.from('3c6d65746120636861727365743d736a69733e8367', 'hex'))
  serve('/packed', gzipSync('<title>T</title>packed'), { 'content-encoding': 'gzip' })
  serve('/bomb', gzipSync(Buffer.alloc(9_000_000, 'x')), { 'content-encoding': 'gzip' })
  serve('/moved', '', { location: '/packed' }, 302)
  serve('/home', '', { location: 'http://10.0.0.5/' }, 302)
  serve('/loop', '', { location: '/loop' }, 302)
  serve('/gone', 'x', {}, 404)
  serve('/film', 'x', { 'content-type': 'video/mp4; codecs=x' })
  serve('/long', 'x'.repeat(16_000))
  const paths = [
    '/old',
    '/japanese',
    '/packed',
    '/bomb',
    '/moved',
    '/home',
    '/loop',
    '/gone',
    '/film',
    '/long',
  ]
  const reads = await readSources([...paths, '/eleventh'].map(at))
  expect(reads).toEqual([
    { ok: true, url: at('/old'), text: 'café €' },
    { ok: true, url: at('/japanese'), text: 'ト' },
    { ok: true, url: at('/packed'), title: 'T', text: 'T packed' },
    { ok: false, url: at('/bomb'), finalUrl: at('/bomb'), error: 'response too large' },
    { ok: true, url: at('/moved'), finalUrl: at('/packed'), title: 'T', text: 'T packed' },
    {
      ok: false,
      url: at('/home'),
      finalUrl: 'http://10.0.0.5/',
      error: 'redirect refused — refusing a private or loopback address',
    },
    { ok: false, url: at('/loop'), finalUrl: at('/loop'), error: 'redirect count exceeded' },
    { ok: false, url: at('/gone'), finalUrl: at('/gone'), error: 'HTTP 404' },
    { ok: false, url: at('/film'), finalUrl: at('/film'), error: "unsupported content-type 'video/mp4'" },
    { ok: true, url: at('/long'), text: `${'x'.repeat(14_977)}\n…[truncated]` },
    { ok: false, url: at('/eleventh'), error: 'not read — at most 10 sources per request' },
  ])
})

test('only a page whose text is built by scripts is rendered', async () => {
  serve('/shell', '<title>Shell</title><script></script><script></script>')
  serve('/plain', 'plain')
  const urls = ['/shell', '/plain'].map(at)
  const read = async (outcome: object) =>
    (await readSources(urls, { render: async url => ({ finalUrl: `${url}#end`, ...outcome }) as never }))[0]
  expect(await read({ ok: true, text: 'built' })).toEqual({
    ok: true,
    url: at('/shell'),
    finalUrl: at('/shell#end'),
    title: 'Shell',
    text: 'built',
    rendered: true,
  })
  expect(await read({ ok: false, code: 'BOT_CHALLENGE', error: '' })).toMatchObject({
    error: 'site actively challenges automated access (BOT_CHALLENGE)',
  })
  expect(await read({ ok: false, code: 'RENDER_FAILED', error: 'no' })).toMatchObject({
    error: 'page requires JavaScript; rendering failed: no',
  })
})

test('who stops waits for nothing', async () => {
  answers.set('/silent', () => {})
  const stop = new AbortController()
  const reading = readSources([at('/silent')], { signal: stop.signal })
  stop.abort()
  expect(await reading).toMatchObject([{ ok: false }])
})

test('a site that breaks off in the middle of an answer ends that answer, and nothing else', async () => {
  answers.set('/broken', response => {
    response.writeHead(200, { 'content-length': 100 }).write('half')
    setTimeout(() => response.socket?.resetAndDestroy(), 50)
  })
  const fault = vi.fn()
  process.on('uncaughtExceptionMonitor', fault)
  const proxy = await openProxy()
  const [host, port] = proxy.address.split(':')
  const [answer]: IncomingMessage[] = await once(
    request({ host, port, path: at('/broken'), agent: false }).end(),
    'response',
  )
  await expect(answer?.toArray()).rejects.toThrow('aborted')
  await new Promise(setImmediate)
  proxy.close()
  process.off('uncaughtExceptionMonitor', fault)
  expect(fault).not.toHaveBeenCalled()
})

test('what pages may say together is shared out among those that are read', async () => {
  serve('/gone', '', {}, 404)
  serve('/short', 'short')
  serve('/long', 'x'.repeat(16_000))
  const lengths = async (...paths: string[]) =>
    (await readSources(paths.map(at))).map(read => read.ok && read.text.replace('\n…[truncated]', '').length)
  expect(await lengths('/long')).toEqual([15_000])
  expect(await lengths('/long', '/gone', '/short', '/long')).toEqual([7497, false, 5, 7497])
  expect(await lengths(...Array(10).fill('/long'))).toEqual(Array(10).fill(1500))
})

test('a rendered page takes the user’s own proxy where there is one', async () => {
  const upstream = createServer().on('connect', ({ url, headers }: IncomingMessage, client) => {
    client.end(`HTTP/1.1 200 OK\r\n\r\n${url} ${headers['proxy-authorization']}`)
  })
  await new Promise<void>(done => upstream.listen(0, '127.0.0.1', done))
  vi.stubEnv('https_proxy', `http://me:p%40ss@127.0.0.1:${(upstream.address() as AddressInfo).port}`)
  findWayOut()
  const proxy = await openProxy()
  const [host, port] = proxy.address.split(':')
  const asked = request({ host, port, method: 'CONNECT', path: 'far.example:443', agent: false }).end()
  const [, tunnel, head]: [IncomingMessage, Socket, Buffer] = (await once(asked, 'connect')) as never
  const told = Buffer.concat([head, ...(await tunnel.toArray())]).toString()
  expect(told).toBe(`far.example:443 Basic ${btoa('me:p@ss')}`)
  proxy.close()
  upstream.close()
})
