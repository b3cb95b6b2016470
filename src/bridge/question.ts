import { expose } from './expose.ts'
import { type Installed, report, request } from './members.ts'

/** The bridge of the box in which tasks ask. It can only read its question and send the answer. */
export const question = {
  get: request('question:get'),
  drawn: report('question:drawn'),
  answer: report('question:answer'),
}

export type QuestionBridge = Installed<typeof question>

expose('tavikQuestion', question)
