/** How the conversation's own records begin, from which pages tell what the user has decided and what has failed. */
const BEGINNINGS = [
  '[Approved & executed:',
  '[Approved but ',
  '[Proposal declined',
  '[Computer-use task:',
  "I'd like to run: ",
  'This is a destructive action — please confirm: ',
  'Something went wrong on my end: ',
]

/** A model's words, which read the same and are never taken for such a record. */
export const asOwnWords = (text: string): string =>
  BEGINNINGS.reduce(
    (words, beginning) => words.replaceAll(beginning, beginning.replace(' ', '\u00a0')),
    text,
  ).replaceAll('[[approval:', '[ [approval:')
