/*
 * Draws one search for study material as a list entry, either running or failed, as `error` tells.
 * Only a failed one offers a form, which starts the same search again for the same agent and
 * subject, with the pages that the user has typed. The typed text goes through `pagesIn` on every
 * render, and its result decides both the button's wording and what is sent.
 */
import type { EducationWork } from '../../../../../contract/index.ts'
import { ErrorLine, RegButton, RegField, StateGlyph, useAction } from '../../../../shared/index.ts'
import { createDrafts } from '../../../lib/value.ts'
import styles from './TeachView.module.css'
import { UnderWay } from './UnderWay.tsx'
import { untilBegun } from './useTeaching.ts'

const usePages = createDrafts()

/** Shown while study material is being looked for. If there is none, the user can enter pages themselves. */
export function Sourcing({ work, learner }: { work: EducationWork; learner: string }) {
  const { id, agentId, domain, error } = work
  // The typed text is looked up by subject, not by the id of the work.
  const [named, write] = usePages(domain)
  const search = useAction((pages: readonly string[]) =>
    untilBegun(window.tavik.education.generate(agentId, domain, pages)),
  )
  // Empty if nothing was typed. The button then reads “Search again” and sends an empty list.
  const pages = pagesIn(named)
  return (
    <li className={`${error ? '' : 'lamp'} ${styles.entry}`}>
      <StateGlyph state={error ? 'failed' : 'running'} />
      <div data-tvk-work-of={error ? agentId : undefined}>
        <h3 className="title" data-tvk-work-of={agentId}>
          {domain}
        </h3>
        <p className="value">{learner}</p>
        <UnderWay work={work} />
        {error && (
          <form className={styles.again} onSubmit={event => event.preventDefault()}>
            <RegField
              regId={`teach.pages.${id}`}
              surface="teach"
              label={`Pages to learn “${domain}” from`}
              className="field"
              placeholder="Pages to learn it from"
              value={named}
              onChange={event => write(event.target.value)}
            />
            <RegButton
              regId={`teach.search-again.${id}`}
              surface="teach"
              className="button"
              type="submit"
              disabled={search.underWay}
              onClick={() => search.run(pages)}
            >
              {pages.length > 0 ? 'Use these pages' : 'Search again'}
            </RegButton>
          </form>
        )}
        <ErrorLine>{search.error}</ErrorLine>
      </div>
    </li>
  )
}

/** The addresses among the user's words; without any, the words themselves, which then can't be read. */
function pagesIn(named: string): string[] {
  // Cuts at spaces, commas and semicolons, along with sentence marks right before them or at the
  // end. “see a.b/c, then d.e.” gives see, a.b/c, then, d.e and an empty piece, which the filter
  // drops.
  const words = named.split(/[.!?]*(?:[\s,;]+|$)/).filter(Boolean)
  // An address has a dot or colon inside it, after a word character and before something that
  // isn't a space. Of the words above, a.b/c and d.e are left.
  const addresses = words.filter(word => /\w[.:]\S/.test(word))
  return addresses.length > 0 ? addresses : words
}
