/*
 * Two stored texts are resumed after the workspace moved from /old to /new. The first call moves
 * both places over, but keeps the letter already begun in /new. The second finds the folder
 * remembered, which is why `list` is called only once.
 */
import { expect, test, vi } from 'vitest'
import { resumeBegun } from './useBegun.ts'

test('what was begun since a move stays, and all of it is back at the same time', async () => {
  localStorage.setItem('tavik:letter:/old', '"Dear Sir"')
  localStorage.setItem('tavik:letter:/new', '"Dear Madam"')
  localStorage.setItem('tavik:address:/old', '"Rome"')
  const list = vi.fn(async () => ({ activeRoot: '/new', workspaces: [{ root: '/old' }] }))
  vi.stubGlobal('tavik', { workspaces: { list }, workspaceFs: { formerFolder: async () => '/old' } })
  const back: string[] = []
  const begun = (name: string) => ({
    name,
    now: () => null,
    resume: (text: string) => back.push(text),
    follow() {},
  })
  await resumeBegun(begun('letter'))
  await resumeBegun(begun('address'))
  expect(back).toEqual(['Dear Madam', 'Rome'])
  // Nobody can type or send anything between a request and what was chosen for it.
  expect(list).toHaveBeenCalledTimes(1)
})
