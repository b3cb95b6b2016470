/** Rules for the model, in the form in which the prompt prints them. */
export const notes = (heading: string, rules: readonly string[]): string =>
  [heading, ...rules.map(rule => `• ${rule}`)].join('\n')
