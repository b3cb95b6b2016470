/*
 * Compares the ids in the chief's catalogue with those the stories cover, and fails with a list of
 * the uncovered ones.
 */
import { readFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { listDescriptors } from '../../src/main/chief/capabilities/catalogue/index.ts'
import { ACTIONS, ELSEWHERE } from './actions.ts'

test('each action of the chief is in the table, or in the story that has it', () => {
  // An entry counts only while its file contains the id in single quotes; a file that can't be
  // read fails the test.
  const told = Object.entries(ELSEWHERE).filter(([id, file]) =>
    readFileSync(new URL(`../${file}`, import.meta.url), 'utf8').includes(`'${id}'`),
  )
  // Table rows and told pairs both start with the id, so one destructuring serves both.
  const inTable = [...Object.values(ACTIONS).flat(), ...told].map(([id]) => id as string)
  expect(
    listDescriptors()
      .map(({ id }) => id)
      .filter(id => !inTable.includes(id)),
  ).toEqual([])
})
