/**
 * Texts that aren't hidden as keys. Local servers get words such as "none" or "lm-studio" for a key, which could stand
 * in any sentence.
 */
const NO_KEY = /^(?:.{0,7}|[a-z -]{0,15})$/i

/** What services hand out as keys and tokens, wherever it stands, and what an address or a header gives as one. */
const LIKE_A_KEY = new RegExp(
  [
    /\b(?:sk|pk|rk|gsk|xai|pplx|tvly|hf|ntn|gh[oprsu]|github_pat|xox[a-z])[-_][\w-]{16,}/,
    /\b(?:AIza|ya29\.|eyJ)[\w.-]{16,}/,
    /(?<=[?&](?:key|api_?key|(?:access_|refresh_)?token|client_secret|code)=)[^&\s"']+/,
    /(?<=\bBearer )[^\s"']{8,}/,
  ]
    .map(({ source }) => source)
    .join('|'),
  'g',
)

const known = new Set<string>()

/** From now on this key reaches neither the log nor a sentence for users, whoever repeats it. */
export function hideSecret(key: string): void {
  if (NO_KEY.test(key)) return
  known.add(key)
  known.add(encodeURIComponent(key))
}

/** A text without keys. Some services repeat the key that they refuse. */
export function withoutSecrets(text: string): string {
  let safe = text
  for (const key of known) safe = safe.replaceAll(key, '…')
  return safe.replace(LIKE_A_KEY, '…')
}
