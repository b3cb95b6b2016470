/*
 * Runs the Gmail client against a simulated Google: a test puts mails into `google.mails`, calls a
 * client function, and compares its answer or what has landed in `google.written`. Both lists are
 * shared by the tests and emptied before each one. The credential and its token are made once.
 * Looking for new mail goes by the credential's id, while the other client functions are given the
 * token itself.
 */
import { google } from '../../../../../test/outside.ts'
import '../../../frame/storage/testing.ts'

import { beforeEach, expect, test } from 'vitest'
import { CLIENT } from '../../../../../test/services/accounts.ts'
import { addPlatformCredential } from '../credentials.ts'
import { setPlatformCredentialData } from '../secrets.ts'
import {
  applyLabelToThread,
  checkForNewEmails,
  createGmailDraft,
  readNewest,
  searchGmailThreads,
  sendGmailMessage,
} from './client.ts'
import { eventOf } from './read.ts'

const { id } = addPlatformCredential({
  workspaceId: 'ws-default',
  platformId: 'google_workspace',
  platformName: 'Google Workspace',
  platformIcon: '🔷',
  category: 'productivity',
  authType: 'oauth2',
  alias: 'Google Workspace',
})
const token = google.issue(['https://mail.google.com/'])
// The token has to be stored under the credential, since `checkForNewEmails` gets nothing but the
// id. It expires an hour from now, so it stays valid while the tests run.
setPlatformCredentialData(id, {
  accessToken: token,
  expiresAt: new Date(Date.now() + 3_600_000).toISOString(),
  clientId: CLIENT.id,
})

beforeEach(() => {
  google.mails.length = 0
  google.written.length = 0
})

/**
 * The same encoding that `bodyOf` decodes, so umlauts and line breaks survive the way there.
 */
const data = (text: string) => ({ data: Buffer.from(text).toString('base64url') })
const headers = (fields: Record<string, string>) =>
  Object.entries(fields).map(([name, value]) => ({ name, value }))

test('all new mail is read, page after page, and only what has arrived', async () => {
  const mail = (index: number, labelIds: string[]) => ({ id: `a${index}`, labelIds, payload: {} })
  // Of the last three, only a202 counts as arrived: it is in the inbox too, as a mail to oneself
  // would be. The draft a200 and the merely sent a201 must be left out.
  google.mails.push(
    ...Array.from({ length: 130 }, (_, index) => mail(index, ['INBOX'])),
    mail(200, ['DRAFT']),
    mail(201, ['SENT']),
    mail(202, ['SENT', 'INBOX']),
  )
  const events = await checkForNewEmails(id, 0)
  expect(events.map(event => event.id)).toEqual([...google.mails.slice(0, 130).map(each => each.id), 'a202'])

  // This has to fail as a whole: the next call would begin later, and never see what can't be read now.
  google.refuse(500, 'Backend Error')
  await expect(checkForNewEmails(id, 0)).rejects.toThrow('Backend Error')
})

// Each row has a title, a payload and the expected body. Two rows stand on either side of
// `isOnlyRemark`. Without its address, “See HTML version:” comes to 19 characters and the table's
// text to about 69, more than twice as many, so the HTML wins. “Lunch at *noon*?” has 16 against
// 18, so the plain version stays. The 300,000 tags make 900,000 characters, which is below
// `LONGEST_HTML`, so the words behind them must still be found.
test.each([
  ['plain text among its parts', { parts: [{ mimeType: 'text/plain', body: data('Höi') }] }, 'Höi'],
  ['HTML alone', { mimeType: 'text/html', body: data('<p>One</p><p>Tom &amp; Eve</p>') }, 'One\n\nTom & Eve'],
  [
    'an attachment, and its text in a part of a part',
    {
      parts: [
        { mimeType: 'text/plain', filename: 'log.txt', body: data('log') },
        { parts: [{ mimeType: 'text/plain', filename: '', body: data('x') }] },
      ],
    },
    'x',
  ],
  [
    'thousands of elements within each other',
    { mimeType: 'text/html', body: data(`${'<b>'.repeat(300_000)}An order`) },
    expect.stringMatching(/An order$/),
  ],
  [
    'texts around a picture, as Apple’s Mail has it',
    {
      mimeType: 'multipart/mixed',
      parts: [
        { mimeType: 'text/plain', body: data('The lamp:\n') },
        { mimeType: 'image/jpeg', filename: 'lamp.jpg', body: { attachmentId: 'x' } },
        { mimeType: 'text/plain', body: data('Please refund 500 euros') },
      ],
    },
    'The lamp:\n\nPlease refund 500 euros',
  ],
  [
    'the footer of a mailing list below two versions of its text',
    {
      mimeType: 'multipart/mixed',
      parts: [
        {
          mimeType: 'multipart/alternative',
          parts: [
            { mimeType: 'text/plain', body: data('\n') },
            { mimeType: 'text/html', body: data('<p>We meet</p>') },
          ],
        },
        { mimeType: 'text/plain', body: data('Unsubscribe') },
        { mimeType: 'message/rfc822', parts: [{ mimeType: 'text/plain', body: data('Forwarded') }] },
      ],
    },
    'We meet\n\nUnsubscribe',
  ],
  [
    'a plain version that only points to the other, in which a table stands',
    {
      mimeType: 'multipart/alternative',
      parts: [
        { mimeType: 'text/plain', body: data('See HTML version: https://hotel.example/mail/123456789') },
        {
          mimeType: 'text/html',
          body: data(
            '<p>Dear Ann, these are free from Friday to Sunday:</p><table><tr><td>Room 4</td><td>350</td></tr><tr><td>Room 5</td><td>400</td></tr></table>',
          ),
        },
      ],
    },
    'Dear Ann, these are free from Friday to Sunday:\n\nRoom 4 350\nRoom 5 400',
  ],
  [
    'a short plain version that says the same',
    {
      mimeType: 'multipart/alternative',
      parts: [
        { mimeType: 'text/plain', body: data('Lunch at *noon*?') },
        { mimeType: 'text/html', body: data('<p>Lunch at <b>noon</b>?</p><p>Bob</p>') },
      ],
    },
    'Lunch at *noon*?',
  ],
  [
    'nothing but a text that a device has given a name',
    { mimeType: 'TEXT/PLAIN', filename: 'report.txt', body: data('Toner is low.') },
    'Toner is low.',
  ],
  ['nothing but an attachment', { parts: [{ mimeType: 'application/pdf', filename: 'a.pdf' }] }, 'It’s'],
  [
    'a question far down',
    { mimeType: 'text/plain', body: data(`${'x'.repeat(30_000)} When?`) },
    `${'x'.repeat(30_000)} When?`,
  ],
  [
    'more than anybody reads',
    { mimeType: 'text/plain', body: data('x'.repeat(101_000)) },
    `${'x'.repeat(100_000)}\n[The mail goes on for 1,000 more characters.]`,
  ],
])('the text of a mail with %s', async (_, payload, body) => {
  // The snippet has an HTML entity because it is decoded too: the mail with nothing but a PDF has
  // no text, and falls back to “It’s”. The header is in capitals to show that its name is found in
  // any case.
  google.mails.push({
    id: 'a1',
    snippet: 'It&#8217;s',
    payload: { ...payload, headers: headers({ FROM: 'eve' }) },
  })
  // The last row has 101,000 characters: 100,000 are kept, and the note counts the other 1,000.
  expect(await checkForNewEmails(id, 0)).toMatchObject([{ subject: '(no subject)', from: 'eve', body }])
})

test('headers hold any alphabet and no line of their own', async () => {
  // Sixty times “ä” is 120 bytes, or 160 characters in base64, so this subject can't fit into a
  // single encoded word.
  const subject = `Grüße 😀 ${'ä'.repeat(60)}`
  await sendGmailMessage(
    token,
    'Zoë <zoe@x.org>, "Bob, B." <bob@x.org>',
    `${subject}\r\nBcc: eve@x.org`,
    'Hallo Zoë',
  )
  const [sent = { raw: '' }] = google.written
  const [head = '', body] = sent.raw.split('\r\n\r\n')
  expect(body).toBe('Hallo Zoë')
  expect(head).toMatch(/^[\x20-\x7e\r\n]*$/)
  // A line break let through from the subject would make “Bcc” a fifth line, and so a header of
  // its own.
  expect(head.split('\r\n')).toHaveLength(4)
  // The space between two neighbouring encoded words belongs to the encoding and not to the text,
  // so it goes first. Each word is then decoded by itself, which fails the comparison below if a
  // character was split between two words.
  const decoded = head.replace(/\?= =\?/g, '?==?').replace(/=\?UTF-8\?B\?(.*?)\?=/g, (word, text) => {
    expect(word.length).toBeLessThanOrEqual(75)
    return Buffer.from(text, 'base64').toString()
  })
  expect(decoded).toContain('To: Zoë <zoe@x.org>, "Bob, B." <bob@x.org>')
  // The line break has become two spaces, one for each of its characters, and “Bcc” is mere text
  // of the subject.
  expect(decoded).toContain(`Subject: ${subject}  Bcc: eve@x.org`)
  await expect(sendGmailMessage(token, '', 'x', 'x')).rejects.toThrow(
    'sendGmailMessage failed: Recipient address required',
  )
})

test.each([
  ['takes what it lacks', '', '', 'To: eve@x.org', 'Subject: Re: Lamps'],
  ['keeps its own', ['bob@x.org', 'ann@x.org'], 'New', 'To: bob@x.org, ann@x.org', 'Subject: New'],
])('a reply %s', async (_, to, subject, ...lines) => {
  // An empty recipient or subject is filled from these fields: the sender, and “Re: ” before the
  // subject. What the caller gives wins over them, and several recipients are joined by commas.
  const fields = headers({ 'Message-ID': '<1@x.org>', Subject: 'Lamps', From: 'eve@x.org' })
  google.mails.push({ id: 'a1', payload: { headers: fields } })
  await createGmailDraft(token, to, subject, 'Yes', 'a1')
  const [draft] = google.written
  // A draft needs the thread's id besides the two reply headers. For the mail a1, which was put in
  // without one, that is a10.
  expect(draft?.threadId).toBe('a10')
  expect(draft?.raw.split('\r\n')).toEqual(
    expect.arrayContaining([...lines, 'In-Reply-To: <1@x.org>', 'References: <1@x.org>']),
  )
})

// “Reply-To” goes before “From”. In a mail labelled as sent, “From” is the user, so the answer
// goes to its recipient instead.
test.each([
  ['who has written it', { From: 'eve@x.org' }, [], 'eve@x.org'],
  ['where its writer wants answers', { From: 'no-reply@x.org', 'Reply-To': 'eve@x.org' }, [], 'eve@x.org'],
  ['whom the user has written it to', { From: 'me@x.org', To: 'mila@x.org' }, ['SENT'], 'mila@x.org'],
])('the answer to a mail goes to %s', async (_, fields, labelIds, to) => {
  google.mails.push({ id: 'a1', labelIds, payload: { headers: headers(fields as never) } })
  await createGmailDraft(token, '', '', 'Yes', 'a1')
  expect(google.written[0]?.raw.split('\r\n')).toContain(`To: ${to}`)
})

test('a draft that nobody has got isn’t what an answer follows', async () => {
  const thread = { threadId: 'c1', payload: { headers: headers({ From: 'eve@x.org' }) } }
  // The draft is the last in the thread, so simply taking the last message would pick a2.
  google.mails.push({ id: 'a1', ...thread }, { id: 'a2', labelIds: ['DRAFT'], ...thread })
  expect(await readNewest(token, 'c1')).toMatchObject({ messageId: 'a1', earlierMessages: 1 })
})

test('a draft needs neither recipient nor the message that it answers', async () => {
  await createGmailDraft(token, [], undefined, 'Later', 'bad0')
  // No mail has the id given, and the draft is written all the same. “In-Reply-To:” also ends in
  // “To:”, so this rules out a reply header as well.
  expect(google.written).toEqual([{ raw: expect.not.stringContaining('To:'), threadId: undefined }])
})

test('a draft that the user sends from Gmail’s page arrives as it was written', async () => {
  const text = `Dear Bob & "Eve" <eve@x.org>,

we can deliver all twelve lamps by the end of next week, and the price stays as it was agreed in October.

  - pictures (https://de.wikipedia.org/wiki/Lampe_(Möbel)?a=1&b=2)
  - 詳細はhttps://example.org/aをご覧ください。https://ja.wikipedia.org/wiki/日本
  - Hepsi https://example.org/b’de ve https://example.org'da.
  - See https://example.org/c—it is new.

Kind regards
Ann`
  await createGmailDraft(token, 'bob@x.org', 'Offer', text)
  // The draft goes the whole way round: written by the client, sent by the simulated Google, and
  // read like any mail that arrives.
  const { body } = eventOf(google.sendDraft() as never)
  expect(body.replaceAll('\u00a0', ' ')).toBe(text)
  const links = [...(google.written[0]?.raw ?? '').matchAll(/<a href="(.+?)"/g)].map(([, link]) => link)
  // Three of the six addresses become links. The closing bracket, the Japanese text and the dash
  // behind them stay outside. The address that ends in Japanese letters and the two with a Turkish
  // suffix after an apostrophe stay plain text.
  expect(links).toEqual([
    'https://de.wikipedia.org/wiki/Lampe_(Möbel)?a=1&amp;b=2',
    'https://example.org/a',
    'https://example.org/c',
  ])
})

test('Gmail’s refusals are passed on, and a search reaches it as it was written', async () => {
  await expect(applyLabelToThread(token, 'a1', ['WORK'])).rejects.toThrow(
    'applyLabelToThread failed: Invalid label: WORK',
  )
  // The “&” and the quotes must be encoded in the request, or the search would end at “Eve”.
  expect(await searchGmailThreads(token, 'from:"Eve & Co" is:unread')).toMatchObject({
    asked: { q: 'from:"Eve & Co" is:unread', maxResults: '20' },
  })
})

test('days are the user’s own, in a search and on a mail', async () => {
  process.env.TZ = 'Pacific/Auckland'
  const { asked } = (await searchGmailThreads(token, 'lamp after:2026/12/29 before:2026-12-30')) as {
    asked?: { q: string }
  }
  // Without a zone, this is read as local time, so it has to come after the zone is set.
  const arrived = new Date('2026-12-29T08:30').getTime()
  // The sender's header names the same moment, but on the 28th by a clock 21 hours behind. The
  // mail must show the 29th.
  const payload = {
    headers: headers({ Date: 'Mon, 28 Dec 2026 11:30:00 -0800' }),
    parts: [{ filename: 'contract.pdf' }],
  }
  google.mails.push({ id: 'a1', internalDate: String(arrived), payload })
  const [mail] = await checkForNewEmails(id, 0)
  // Set back before the comparisons, so that a failed one doesn't leave Auckland's time to the
  // next test.
  process.env.TZ = 'UTC'
  // Auckland is 13 hours ahead in December, so the 29th begins at 11:00 UTC on the 28th, which is
  // 1798455600. The 30th begins 86,400 seconds later.
  expect(asked?.q).toBe('lamp after:1798455600 before:1798542000')
  expect(mail).toMatchObject({ date: '2026-12-29 08:30', attachments: ['contract.pdf'] })
})

test('a draft tells nothing of what was said in a thread, and says what it is', async () => {
  const mail = (each: string, labelIds: string[], text: string) => ({
    id: each,
    threadId: 'a10',
    labelIds,
    payload: { mimeType: 'text/plain', body: data(text) },
  })
  google.mails.push(mail('a1', ['INBOX'], 'Thursday?'), mail('a2', ['DRAFT'], 'I agree'))
  const told = await readNewest(token, 'a10', 'full')
  expect(told).toMatchObject({ text: 'Thursday?', draft: expect.stringContaining('never sent') })
  // Now the draft is all that the thread has, so it is given itself, marked as never sent.
  google.mails.shift()
  expect(await readNewest(token, 'a10', 'full')).toMatchObject({
    state: expect.stringContaining('never sent'),
  })
})
