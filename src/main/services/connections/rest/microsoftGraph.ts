/*
 * Describes a small set of Microsoft Graph's mail, calendar, drive and profile operations as an
 * OpenAPI document and turns it into capabilities. The helpers build parameters and schemas, from
 * which the document is put together as the module loads. The first call of the exported function
 * hands it to `parseOpenApiSpec`, adds headers to what comes back and keeps the list for later
 * calls. Other modules go by the operation ids: `me.messages.list` decides in folders.ts whether
 * junk is hidden and in news.ts how new mail is asked for, so a renamed id would switch both off
 * without an error.
 */
import { address } from '../../../frame/addresses/index.ts'
import type { Capability } from './capability.ts'
import { type OpenApiDocument, type Operation, parseOpenApiSpec, type Schema } from './openApi.ts'

/**
 * An optional parameter, since without `required` the parser takes one in the query as not needed.
 * `usual` ends up as the `default` of the `ParamDef`: `top` gives the schema { type: 'string',
 * default: '20' }, while `$filter` gets no `default` key at all.
 */
const query = (name: string, description: string, usual?: string) => ({
  name,
  in: 'query',
  description,
  schema: { type: 'string', ...(usual && { default: usual }) },
})
/**
 * By the name `$top`, `sizeFieldOf` in lists.ts knows that an operation is a list whose page size
 * can be set. `readList` then puts its own number in place of the 20, within 20 and 100: 5 wanted
 * entries ask for 20, 50 for 50, and 500 for 100 a page.
 */
const top = (description: string) => query('$top', description, '20')
const select = query('$select', 'Properties to include')
/**
 * The whole `parameters` of an operation on a single entry, hence a list. The name must be the one
 * in braces in the path, `{id}`. It is also among the targets in inText.ts, so the entry chosen in
 * a step can fill it.
 */
const id = (description: string) => [
  { name: 'id', in: 'path', required: true, description, schema: { type: 'string' } },
]

const text = (description: string): Schema => ({ type: 'string', description })

/** The schema of an object. Its fields are named, since models would otherwise send a text. */
const object = (description: string, properties: Schema['properties'], ...required: string[]): Schema => ({
  type: 'object',
  description,
  properties,
  required,
})

const recipients = (description: string): Schema => ({
  type: 'array',
  description,
  items: object(
    '',
    {
      emailAddress: object(
        'Who it is',
        { address: text('Such as ann@example.org'), name: text('Their name') },
        'address',
      ),
    },
    'emailAddress',
  ),
})

/** An agent that is to forward an invoice has to say that it can't. */
const mail = (description: string) => content(`${description}. No file can go along`)

/**
 * `mail` above builds on this constant. That works because `mail` is first called while `DOCUMENT`
 * is put together, when this line has already run. Only the text is required, not its type.
 */
const content = (description: string) =>
  object(description, { contentType: text('Text or HTML'), content: text('The text itself') }, 'content')

/**
 * The same shape as the `Time` that inText.ts reads from an instruction for `start` and `end`,
 * though that one always names UTC. Here the zone is optional, and its description tells the model
 * to give one only if it differs from the user's.
 */
const time = (description: string) =>
  object(
    description,
    {
      dateTime: text('Such as 2026-03-04T09:00:00'),
      timeZone: text('Only if it isn’t the user’s own, such as Asia/Tokyo'),
    },
    'dateTime',
  )

/**
 * Spread into the fields for drafting, updating and sending a mail, so that all three offer the
 * same copies. None of them lists these as required.
 */
const copies = {
  ccRecipients: recipients('Who gets a copy'),
  bccRecipients: recipients('Who gets a copy that the others don’t see'),
}

const place = object(
  'Location of the event',
  { displayName: text('What the place is called') },
  'displayName',
)

/**
 * Spread beside the other fields of an event, not nested under a name of its own, both for
 * creating and for updating. All of it is optional.
 */
const callAndReminder: Schema['properties'] = {
  isOnlineMeeting: { type: 'boolean', description: 'True for a meeting in Teams, with a link to it' },
  onlineMeetingProvider: text('Left out'),
  reminderMinutesBeforeStart: {
    type: 'integer',
    description: 'How many minutes before it the user is reminded',
  },
}

/**
 * The end is exclusive: a holiday on 4 March 2026 starts on 2026-03-04 and ends on 2026-03-05.
 * `isBeside` in lists.ts counts on this when it drops an event whose end is no later than the
 * start of the time asked for.
 */
const wholeDays: Schema = {
  type: 'boolean',
  description: 'True where it lasts whole days. Its end is then the day after the last one',
}

/** The schema of a body. Without the `required` fields, the service would create something empty, or nothing. */
const body = (properties: Schema['properties'], ...required: string[]): Operation['requestBody'] => ({
  content: { 'application/json': { schema: { type: 'object', properties, required } } },
})

/** The part of Microsoft's interface that is used here. The whole description would have tens of megabytes. */
const DOCUMENT: OpenApiDocument & Readonly<Record<'openapi' | 'info' | 'servers', unknown>> = {
  openapi: '3.0.1',
  info: { title: 'Microsoft Graph (curated)', version: 'v1.0' },
  servers: [{ url: `${address('microsoft-graph')}/v1.0` }],
  paths: {
    '/me/messages': {
      get: {
        operationId: 'me.messages.list',
        summary: "List messages in the signed-in user's mailbox",
        parameters: [
          top('Maximum number of messages to return'),
          query('$filter', 'OData filter expression'),
          select,
          query('$search', 'Search query string'),
          query('$orderby', 'Sort order, such as receivedDateTime asc; the newest first when absent'),
        ],
      },
      post: {
        operationId: 'me.messages.create',
        summary: "Create a draft message in the signed-in user's mailbox",
        requestBody: body(
          {
            subject: text('Subject of the message'),
            body: mail('Body of the message (content and contentType)'),
            toRecipients: recipients('Recipient email addresses, an empty list if nobody was named'),
            ...copies,
          },
          'body',
        ),
      },
    },
    '/me/messages/{id}': {
      get: { operationId: 'me.messages.get', summary: 'Get a message by ID', parameters: id('Message ID') },
      patch: {
        operationId: 'me.messages.update',
        summary: 'Update properties of a message (e.g. draft)',
        parameters: id('Message ID'),
        requestBody: body({
          subject: text('Updated subject'),
          body: mail('Updated body'),
          toRecipients: recipients('All recipients'),
          ...copies,
        }),
      },
      delete: {
        operationId: 'me.messages.delete',
        summary: 'Delete a message permanently',
        parameters: id('Message ID'),
      },
    },
    '/me/sendMail': {
      post: {
        operationId: 'me.sendMail',
        summary: 'Send a mail message on behalf of the signed-in user',
        requestBody: body(
          {
            message: object(
              'The mail message to send',
              {
                subject: text('Subject of the message'),
                body: mail('Body of the message'),
                toRecipients: recipients('Recipients'),
                ...copies,
              },
              'subject',
              'body',
              'toRecipients',
            ),
            saveToSentItems: {
              type: 'boolean',
              description: 'Whether to save the message in Sent Items (default: true)',
            },
          },
          'message',
        ),
      },
    },
    '/me/events': {
      get: {
        operationId: 'me.events.list',
        summary: 'List calendar events for the signed-in user',
        parameters: [
          query('startDateTime', 'From when on, such as 2026-03-04T00:00; now when absent'),
          query('endDateTime', 'Up to when; a month later when absent'),
          top('Maximum number of events to return'),
          query('$filter', 'OData filter expression, but not for times'),
          select,
          query('$orderby', 'Sort order'),
        ],
      },
      post: {
        operationId: 'me.events.create',
        summary: 'Create a new calendar event for the signed-in user',
        requestBody: body(
          {
            subject: text('Title of the event'),
            start: time('Start date/time with timeZone'),
            end: time('End date/time with timeZone'),
            isAllDay: wholeDays,
            body: content('Body/description of the event'),
            location: place,
            attendees: recipients('Who is invited'),
            ...callAndReminder,
          },
          'start',
        ),
      },
    },
    '/me/events/{id}': {
      get: {
        operationId: 'me.events.get',
        summary: 'Get a specific calendar event by ID',
        parameters: id('Event ID'),
      },
      patch: {
        operationId: 'me.events.update',
        summary: 'Update a calendar event',
        parameters: id('Event ID'),
        requestBody: body({
          subject: text('Updated title'),
          start: time('Updated start'),
          end: time('Updated end'),
          isAllDay: wholeDays,
          location: place,
          attendees: recipients('All who are invited'),
          ...callAndReminder,
        }),
      },
      delete: {
        operationId: 'me.events.delete',
        summary: 'Delete a calendar event',
        parameters: id('Event ID'),
      },
    },
    '/me/drive/root/children': {
      get: {
        operationId: 'me.drive.root.children.list',
        summary: "List files and folders in the root of the user's OneDrive",
        parameters: [
          top('Maximum items to return'),
          query(
            '$filter',
            "OData filter. By the name alone, it searches all folders: contains(name,'budget')",
          ),
        ],
      },
    },
    '/me': {
      get: {
        operationId: 'me.get',
        summary: 'Get the profile of the signed-in user',
        parameters: [select],
      },
    },
  },
  components: { schemas: {} },
}

/**
 * Undefined until the first call. Nothing resets it, as the document it comes from is constant
 * too.
 */
let capabilities: readonly Capability[] | undefined

/**
 * All callers get the same array, so none may change it. Parsing runs without a pause, so two
 * callers can't both start it; if it throws, nothing is kept and the next call tries again.
 */
export function getMicrosoftGraphCapabilities(): readonly Capability[] {
  if (!capabilities) {
    // The parser doesn't read `servers`, so the base address is passed here again and has to agree
    // with the one in the document. It also decides which links to a next page `addressAfter`
    // follows: only those that begin with it and a slash.
    capabilities = parseOpenApiSpec(
      DOCUMENT,
      'microsoft_365',
      'graph',
      `${address('microsoft-graph')}/v1.0`,
    ).map(capability => ({
      ...capability,
      // Without the first, a mail gets another id when it is moved to another folder. Without the second, most of it is markup.
      headers: { prefer: 'IdType="ImmutableId", outlook.body-content-type="text"' },
    }))
    // Logged only when the list is built, not when the kept one is returned.
    console.log(`[MicrosoftGraph] Parsed ${capabilities.length} capabilities from curated spec`)
  }
  return capabilities
}
