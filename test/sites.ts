import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'

/** By path: a page's HTML, or a function that answers the request. */
export type Site = Readonly<Record<string, string | Answerer>>
type Answerer = (request: IncomingMessage, response: ServerResponse) => void

/** Serves web sites with public names on this computer. */
export async function startSites(sites: Readonly<Record<string, Site>>) {
  const server = createServer((request, response) => {
    const { hostname, pathname } = new URL(request.url ?? '/', `http://${request.headers.host}`)
    const page = sites[hostname]?.[pathname]
    if (typeof page === 'function') page(request, response)
    else {
      response.writeHead(page === undefined ? 404 : 200, { 'content-type': 'text/html' })
      response.end(page)
    }
  })
  await new Promise<void>(done => server.listen(0, '127.0.0.1', done))
  server.unref()
  const { port } = server.address() as AddressInfo
  return {
    port,
    env: {
      TAVIK_HOSTS: Object.keys(sites)
        .map(name => `${name}=127.0.0.1:${port}`)
        .join(' '),
    },
  }
}

/** A page with enough text to learn from, after a menu. */
export const textbook = (subject: string): string => `<!doctype html>
<title>${subject}</title><nav>${'<a href="/">Menu entry without a lesson.</a>'.repeat(50)}</nav>
<main><h1>${subject}</h1>${['choose', 'mount', 'clean', 'repair']
  .map(verb => `<p>Whoever wants to ${verb} a lamp reads about ${subject} first &amp; then begins.</p>`)
  .join('\n')}</main>`

/** A site with six pages, `/1` to `/6`, for two paths with three modules each. */
export const school = Object.fromEntries(
  Array.from({ length: 6 }, (_, at) => [`/${at + 1}`, textbook(`lesson ${at + 1}`)]),
)
