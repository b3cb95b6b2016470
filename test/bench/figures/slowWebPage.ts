/*
 * Compares how long the application's own page reader takes for a page full of unfinished markup
 * and for an ordinary page of the same size. Local sites serve both, and the reader's module is
 * loaded into this process, so no window is involved.
 */
import { emptyHome } from '../../home.ts'
import { startSites } from '../../sites.ts'
import { type Figure, timed } from '../figure.ts'
import { mainModules } from '../mainModules.ts'

/**
 * `repeat` drops the fraction: the slow part has 53 characters, so it comes 149,056 times, which
 * makes 7,899,968.
 */
const pageOf = (part: string) => part.repeat(7_900_000 / part.length)

export default {
  name: 'A web page of 8 MB built to slow its reader down, against an ordinary one',
  limit: 2,
  rounds: 9,
  async prepare() {
    const { env } = await startSites({
      'ordinary.example': {
        '/': pageOf(
          '<div class="row"><p>Text &amp; more, <a href="/x">with links</a></p><svg><path d="M0 0"/></svg></div>\n',
        ),
      },
      // These beginnings have no end. If each were compared with all others, this would take very long.
      'slow.example': { '/': pageOf('<svg>x</svg><a <!-- <title &#11;<article>\t</p><script') },
    })
    // Set before the modules load, so that they also hold for what is read while loading.
    Object.assign(process.env, env)
    const home = emptyHome()
    const { load, end } = await mainModules(home)
    const { fetchOneRaw } = await load<
      typeof import('../../../src/main/services/browser/public/fetchPage.ts')
    >('browser/public/fetchPage.ts')
    return {
      ours: () => timed(() => fetchOneRaw('http://slow.example/')),
      bare: () => timed(() => fetchOneRaw('http://ordinary.example/')),
      async end() {
        await end()
        home.remove()
      },
    }
  },
} satisfies Figure
