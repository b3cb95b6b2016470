/** Other applications have popups and overlays, too, and a warning of those is for the user. */
const OUR_UI = /\bduvevov\b/i
const META_COMMENTARY =
  /\b(ignored?|disregard(ed|ing)?|not (a )?legitimate|illegitimate|injected|injection|posing as|pretend(ing)?|fake|fabricated|distract|mislead|suspicious|untrusted|note on the)\b/i

/** A report without what the model thought of our own windows on the screen, unless it holds nothing else. */
export function stripHarnessCommentary(report: string): string {
  const whole = report.trim()
  const paragraphs = whole.split(/\n{2,}/)
  const kept = paragraphs.filter(each => !(OUR_UI.test(each) && META_COMMENTARY.test(each)))
  if (kept.length === 0 || kept.length === paragraphs.length) return whole
  const dropped = paragraphs.length - kept.length
  console.log(
    `[CU:report] stripped ${dropped} paragraph(s) of harness self-commentary from the user-facing result`,
  )
  return kept.join('\n\n').trim()
}
