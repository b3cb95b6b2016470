/*
 * Runs the functions for documents and sheets against a simulated Google, and compares what it
 * then holds in `google.documents` and `google.spreadsheets`. Within a test the steps build on
 * each other, so their order matters.
 */
import { expect, test } from 'vitest'
import { google } from '../../../../../test/outside.ts'
import { appendTextToDocument, createDocument, replaceDocumentContent } from './docs.ts'
import {
  appendToSheet,
  clearSheetValues,
  getSheetValues,
  listSheetNames,
  rangeOfSheet,
  updateSheetValues,
} from './sheets.ts'

const token = google.issue(['https://www.googleapis.com/auth/drive'])

test('a document is created, added to, written anew and emptied', async () => {
  const { id, url } = await createDocument(token, 'Report')
  expect(url).toBe(`https://docs.google.com/document/d/${id}/edit`)
  const text = () => google.documents.get(id)?.text
  // A new document has only its last line break, so there is nothing to delete or insert, and no
  // change is sent.
  await replaceDocumentContent(token, id, '')
  await appendTextToDocument(token, id, 'One 😀')
  await appendTextToDocument(token, id, 'Two')
  // Each text goes in before the last line break and brings its own in front, hence the empty
  // first line. The emoji counts as two, in Google's positions as in JavaScript's lengths.
  expect(text()).toBe('\nOne 😀\nTwo\n')
  await replaceDocumentContent(token, id, 'Three')
  expect(text()).toBe('Three\n')
  await replaceDocumentContent(token, id, '')
  expect(text()).toBe('\n')
  // The end of the text is read before anything is written, so the error names the reading.
  await expect(appendTextToDocument(token, 'gone', 'x')).rejects.toThrow(
    'getDocBodyForAppend failed: Requested entity was not found',
  )
})

test('a sheet’s values are read, added to, overwritten and cleared', async () => {
  google.spreadsheets.set('s1', { 'Ann’s': [], Q1: [['a', '']], '': [] })
  expect(await listSheetNames(token, 's1')).toEqual(['Ann’s', 'Q1'])
  const range = rangeOfSheet('Q1')
  // Entered as “RAW” by default, the formula stays text. The next call asks for “USER_ENTERED”,
  // and its formula is one.
  await appendToSheet(token, 's1', range, [['=HYPERLINK("x")', 2]])
  await appendToSheet(token, 's1', range, [['=1+1']], 'USER_ENTERED')
  expect(google.spreadsheets.get('s1')?.Q1).toEqual([
    ['a', ''],
    ['=HYPERLINK("x")', '2'],
    [{ formula: '=1+1' }],
  ])
  await updateSheetValues(token, 's1', range, [['b']])
  expect((await getSheetValues(token, 's1', range))[0]).toEqual(['b'])
  await clearSheetValues(token, 's1', range)
  expect(await getSheetValues(token, 's1', range)).toEqual([])
  await expect(getSheetValues(token, 's1', 'Sheet1')).rejects.toThrow(
    'getSheetValues failed: Unable to parse range: Sheet1',
  )
})
