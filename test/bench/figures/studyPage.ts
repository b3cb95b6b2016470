/*
 * Measures how the application reads a stored page and builds a digest from it, for a page of
 * unfinished markup against an ordinary one. The modules run in this process and ask a local
 * vendor whose answer is fixed, so the difference comes from the pages. Both pages end with the
 * same passage, which is also what the vendor quotes.
 */
import { createHash } from 'node:crypto'
import { emptyHome } from '../../home.ts'
import { startVendors } from '../../vendors/index.ts'
import { type Figure, timed } from '../figure.ts'
import { mainModules } from '../mainModules.ts'

const PASSAGE = 'Whoever mounts a lamp switches the current off first.'

/** A page in which the important text comes at the very end. */
const pageOf = (part: string) => `${part.repeat(7_900_000 / part.length)}<p>${PASSAGE}</p>`

export default {
  name: 'A digest of a page of 8 MB built to slow it down, against an ordinary one',
  limit: 2,
  rounds: 9,
  async prepare() {
    const home = emptyHome()
    const vendors = await startVendors()
    // All 14 quotes are the passage at the very end, so finding them means getting past the 8 MB
    // before it.
    vendors.ollama.always(JSON.stringify({ spans: Array(14).fill({ sourceIndex: 1, quote: PASSAGE }) }))
    const { load, end } = await mainModules(home)
    const { createHrAgent } =
      await load<typeof import('../../../src/main/records/agents/index.ts')>('agents/index.ts')
    const { setProviders } =
      await load<typeof import('../../../src/main/models/asking/testing.ts')>('asking/testing.ts')
    const { buildExtractiveDigest, readStudyPages } =
      await load<typeof import('../../../src/main/learning/education/digest.ts')>('education/digest.ts')
    // Has to precede the first digest, which asks the model through this provider.
    setProviders({ vendor: 'ollama', baseUrl: vendors.ollama.baseUrl })
    const hr = createHrAgent('Aria')

    // Writes the page at once and returns the function to measure. Writing and hashing 8 MB thus
    // stay out of the time.
    const digestOf = (name: string, content: string) => {
      home.write(name, content)
      const source = {
        url: `https://${name}/`,
        retrieved_at: '',
        provenance_class: 'reputable-third-party',
        source_type: 'reference',
        local_path: home.inside(name),
        hash: createHash('sha256').update(content).digest('hex'),
      } as const
      return () =>
        timed(async () => {
          // Reading is part of the time, since the markup is meant to slow that step too.
          const { pages } = await readStudyPages([source])
          await buildExtractiveDigest(pages, ['Mounts lamps'], 'Lamps', { hr, learner: hr })
        })
    }
    return {
      // These beginnings have no end. If each were compared with all others, this would take very long.
      ours: digestOf('slow', pageOf('<a &b;Whoever mounts a lamp\n<article <!-- <main\t<style')),
      bare: digestOf(
        'ordinary',
        pageOf('<div class="row"><p>Text &amp; more, <a href="/x">with links</a></p><b>And more</b></div>\n'),
      ),
      async end() {
        await end()
        vendors.stop()
        home.remove()
      },
    }
  },
} satisfies Figure
