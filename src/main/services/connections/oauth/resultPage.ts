/**
 * Builds the HTML pages that answer the browser when it comes back from a sign-in. Both outcomes
 * share one template, which escapes the heading but inserts the body as markup. So whoever
 * composes a body must escape outside text first, as is done for the account and the reason.
 */
const CHARACTERS: Readonly<Record<string, string>> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&#39;',
}

/** A text that can safely stand in a page. Names and reasons come from outside. */
export const escaped = (text: string) => text.replace(/[&<>"']/g, character => CHARACTERS[character] ?? '')

/** What the browser shows after a sign-in that went well. */
export function connectedPage(heading: string, account?: string): string {
  // An empty account counts as none, and the line is left out.
  const signedIn = account ? `<p>Signed in as <b>${escaped(account)}</b></p>` : ''
  return page('✓', heading, `${signedIn}<p>You can close this tab and return to DuvevOV.</p>`)
}

export function failedPage(reason: string): string {
  const again = '<p>You can close this tab and try again in DuvevOV.</p>'
  return page('⚠', 'Authorization failed', `<p>${escaped(reason)}</p>${again}`)
}

/**
 * `sign` isn't escaped either, so it must stay a fixed character.
 */
const page = (sign: string, heading: string, body: string) => `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<title>${escaped(heading)}</title>
<style>
  body { display: grid; place-content: center; min-height: 100vh; margin: 0; padding: 0 24px; box-sizing: border-box;
    background: #0d1117; color: #c9d1d9; font: 16px/1.5 system-ui, sans-serif; text-align: center }
  div { font-size: 48px }
  h1 { margin: 8px 0; color: #fff; font-size: 24px }
  p { margin: 8px auto; max-width: 560px; overflow-wrap: anywhere }
</style>
<div>${sign}</div>
<h1>${escaped(heading)}</h1>
${body}
</html>
`
