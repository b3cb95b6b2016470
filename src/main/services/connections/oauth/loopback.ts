import { once } from 'node:events'
import { createServer, type Server, type ServerResponse } from 'node:http'
import { ExplainedError } from '../../../frame/errors/index.ts'
import { failedPage } from './resultPage.ts'

/** Browsers may use either of these for "localhost". */
const HOSTS = ['127.0.0.1', '::1']

/** The errors of a system that lacks one of these addresses. */
const NO_HOST = ['EADDRNOTAVAIL', 'EAFNOSUPPORT']

const NOT_OURS =
  'This page doesn’t belong to the sign-in that DuvevOV waits for, so it changed nothing. If you have just signed in, begin again in DuvevOV.'

/**
 * Waits on this computer for a browser that comes back from a sign-in page. If that can't be done, the error begins
 * with `unheard`.
 */
export async function listenForBrowser(redirectUri: string, unheard: string) {
  const { port, pathname } = new URL(redirectUri)
  const servers: Server[] = []
  /** The browser's open request. It is answered with a page that says how the sign-in went. */
  let browser: ServerResponse | undefined

  const close = () => {
    for (const server of servers) server.close()
  }
  try {
    for (const host of HOSTS) {
      const server = createServer().listen(Number(port), host)
      await once(server, 'listening')
      servers.push(server)
    }
  } catch (error) {
    const { code = '' } = error as NodeJS.ErrnoException
    if (servers.length === 0 || !NO_HOST.includes(code)) {
      close()
      const sentence = `${unheard}${reasonFor(code, port)}`
      throw new ExplainedError(sentence, sentence, { cause: error })
    }
  }

  return {
    close,

    /**
     * Waits for what the browser brings back. Any page and program can call this address, so only calls with the state
     * of this sign-in count. Whoever asks for `entrance` is sent on to the sign-in page.
     */
    callback(state: string, ended: AbortSignal, entrance: URL, page: string): Promise<URLSearchParams> {
      return new Promise((resolve, reject) => {
        ended.addEventListener('abort', () => reject(ended.reason))
        const answer = (url: URL | null, response: ServerResponse) => {
          if (url?.pathname === entrance.pathname) {
            response.writeHead(302, { location: page }).end()
          } else if (url?.pathname !== pathname) {
            response.writeHead(404).end()
          } else if (url.searchParams.get('state') !== state) {
            send(response, failedPage(NOT_OURS))
          } else {
            browser?.destroy()
            browser = response
            resolve(url.searchParams)
          }
        }
        for (const server of servers) {
          server.on('request', ({ url = '' }, response) => answer(URL.parse(url, redirectUri), response))
        }
      })
    },

    show: (page: string) => browser && send(browser, page),
  }
}

function send(response: ServerResponse, page: string): void {
  response.writeHead(200, { 'content-type': 'text/html; charset=utf-8', connection: 'close' }).end(page)
}

const reasonFor = (code: string, port: string) =>
  code === 'EADDRINUSE'
    ? `Another program uses port ${port}, which the sign-in needs. End that program and try again.`
    : `DuvevOV can't listen on port ${port} for your browser (${code}). Try again.`
