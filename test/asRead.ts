import type { ActionQuestion, ProposalDetail } from '../src/contract/index.ts'

const inALine = ({ label, value, present }: ProposalDetail): string =>
  `${label}: ${value}${present === undefined ? '' : ` (now ${present})`}`

/** A question as somebody reads it: its sentence, and a line for each detail. */
export const asRead = ({ title, about, fields, remarks }: ActionQuestion) => ({
  message: title,
  detail: [...about.map(inALine), ...fields.map(inALine), ...remarks].join('\n'),
})
