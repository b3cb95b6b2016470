/** How each vendor's models like a prompt to be built. */
const PROVIDER_STYLES = {
  anthropic: `STRUCTURING FOR CLAUDE:
- Use XML tags for the major sections: context, task, constraints, format, examples
- State the primary objective first, then the context
- Name the format, length and tone explicitly
- For complex reasoning, invite step-by-step analysis ("think through each step")`,
  openai: `STRUCTURING FOR GPT:
- Use "###" section headers or numbered steps
- Write constraints as explicit "Do:" / "Do not:" lists
- Give the exact output format, with a schema or an example
- Break complex goals into numbered sub-tasks`,
  google: `STRUCTURING FOR GEMINI:
- State the primary objective in the first sentence
- Separate sections with "###"
- Make format requirements explicit
- For generative tasks, name style, tone and approximate length`,
  groq: `STRUCTURING FOR GROQ/LLAMA:
- Be direct and imperative, starting with an action verb
- Keep the context brief and task-focused, without a long preamble
- Number distinct output requirements
- Name the format and approximate length`,
  default: `GENERAL STRUCTURING:
- State the primary objective in the opening line
- Make constraints and requirements explicit
- Name the expected output format and scope
- Add the context that removes ambiguity`,
}

/**
 * The lookup goes through Object.hasOwn because the vendor may be any string: plain indexing with
 * 'toString' would find the function inherited from Object.prototype and return that as a guide. A
 * vendor without an entry of its own gets the general text, so callers needn't handle a missing
 * guide. The match is exact: 'groq' yields the GROQ/LLAMA guide, while 'Groq' falls through to the
 * default.
 */
export const styleGuide = (vendor: string): string =>
  Object.hasOwn(PROVIDER_STYLES, vendor)
    ? PROVIDER_STYLES[vendor as keyof typeof PROVIDER_STYLES]
    : PROVIDER_STYLES.default
