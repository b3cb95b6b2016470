/*
 * Compares reading ten web pages through the application's reader with fetching them plainly. One
 * local site serves both sides under two host names and delays each answer by 60 ms, so handling
 * pages one by one would cost at least 600 ms. The bare side needs two waves, six and then four,
 * thus about 120 ms.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import { emptyHome } from '../../home.ts'
import { type Site, startSites } from '../../sites.ts'
import { type Figure, timed } from '../figure.ts'
import { mainModules } from '../mainModules.ts'

const PAGES = 10
const AT_ONCE = 6
const page = `<title>News</title><nav>Menu</nav><article>${'<p>Some <b>text</b> &amp; more.</p>\n'.repeat(1000)}</article>`

export default {
  name: 'Ten web pages read, against the bare requests, six at a time',
  limit: 1.3,
  rounds: 15,
  async prepare() {
    const site: Site = {
      '/': async (_request, response) => {
        // The delay of a server nearby.
        await sleep(60)
        response.writeHead(200, { 'content-type': 'text/html' }).end(page)
      },
    }
    const { env, port } = await startSites({ 'news.example': site, '127.0.0.1': site })
    Object.assign(process.env, env)
    const home = emptyHome()
    const { load, end } = await mainModules(home)
    const { readSources } = await load<
      typeof import('../../../src/main/services/browser/public/readSources.ts')
    >('browser/public/readSources.ts')
    return {
      ours: () => timed(() => readSources(Array(PAGES).fill('http://news.example/'))),
      bare: () =>
        timed(async () => {
          let left = PAGES
          const work = async () => {
            // The six workers share this counter. Test and decrement happen without an await
            // between them, so exactly ten requests are sent, though the counter ends at -6.
            while (left-- > 0) await (await fetch(`http://127.0.0.1:${port}/`)).text()
          }
          await Promise.all(Array.from({ length: AT_ONCE }, work))
        }),
      async end() {
        await end()
        home.remove()
      },
    }
  },
} satisfies Figure
