/*
 * Describes a chosen part of Microsoft Graph as an OpenAPI document written in code, and turns it
 * into capabilities when they are first asked for. Small builders make the parameters and body
 * schemas that its operations repeat. The document then goes through the general parser, each
 * capability gets a header of its own, and the finished list is kept for later calls. Names in it
 * matter elsewhere: requests treat the id `me.events.list` in a special way, and lists find their
 * page size by `$top`.
 */
import { address } from '../../addresses/index.ts'
import type { Capability } from './capability.ts'
import { type OpenApiDocument, type Operation, parseOpenApiSpec } from './openApi.ts'

/**
 * Without `usual`, or with an empty one, the schema has no `default` key at all, not one that is
 * undefined.
 */
const query = (name: string, description: string, usual?: string) => ({
  name,
  in: 'query',
  description,
  schema: { type: 'string', ...(usual && { default: usual }) },
})
/**
 * The default is text because the schema's type is. `readList` puts its own number in its place,
 * at most 100 a page: for 250 entries it asks for 100 at a time.
 */
const top = (description: string) => query('$top', description, '20')
/**
 * One object that several operations share, so changing it in place would change all of them.
 */
const select = query('$select', 'Properties to include')
/**
 * The whole parameter list of an operation on one item, hence an array. The name has to match
 * `{id}` in the path, since `substitutePath` looks the value up by it: the id `a/b` turns
 * `me/messages/{id}` into `me/messages/a%2Fb`, and an empty one counts as missing. It is also
 * among the names that a step's chosen target can fill.
 */
const id = (description: string) => [
  { name: 'id', in: 'path', required: true, description, schema: { type: 'string' } },
]

/**
 * Both places hold strings, so the compiler wouldn't notice if they were swapped.
 */
type Field = readonly [type: string, description: string]

/** Without the `required` fields, the service would make something empty, or nothing. */
const body = (fields: Readonly<Record<string, Field>>, ...required: string[]): Operation['requestBody'] => ({
  content: {
    'application/json': {
      schema: {
        type: 'object',
        properties: Object.fromEntries(
          Object.entries(fields).map(([name, [type, description]]) => [name, { type, description }]),
        ),
        required,
      },
    },
  },
})

/** What of Microsoft's interface is of use here. The whole description would be tens of megabytes. */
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
        ],
      },
      post: {
        operationId: 'me.messages.create',
        summary: "Create a draft message in the signed-in user's mailbox",
        requestBody: body(
          {
            subject: ['string', 'Subject of the message'],
            body: ['object', 'Body of the message (content and contentType)'],
            toRecipients: ['array', 'Recipient email addresses'],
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
          subject: ['string', 'Updated subject'],
          body: ['object', 'Updated body'],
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
            message: ['object', 'The mail message to send'],
            saveToSentItems: ['boolean', 'Whether to save the message in Sent Items (default: true)'],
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
          top('Maximum number of events to return'),
          query('$filter', 'OData filter expression'),
          select,
          query('$orderby', 'Sort order'),
        ],
      },
      post: {
        operationId: 'me.events.create',
        summary: 'Create a new calendar event for the signed-in user',
        requestBody: body(
          {
            subject: ['string', 'Title of the event'],
            start: ['object', 'Start date/time with timeZone'],
            end: ['object', 'End date/time with timeZone'],
            body: ['object', 'Body/description of the event'],
            location: ['object', 'Location of the event'],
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
          subject: ['string', 'Updated title'],
          start: ['object', 'Updated start'],
          end: ['object', 'Updated end'],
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
        parameters: [top('Maximum items to return'), query('$filter', 'OData filter')],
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
 * Unset until the first call has succeeded, then kept as long as the module is loaded.
 */
let capabilities: readonly Capability[] | undefined

/**
 * Parses on the first call only. Nothing here waits, so two calls can't both find the list unset
 * while one is parsing. If parsing throws, nothing is stored and the next call tries again.
 */
export function getMicrosoftGraphCapabilities(): readonly Capability[] {
  if (!capabilities) {
    // The list is stored only once every capability has its header. `headers` comes after the
    // spread and so replaces what the parser may have set there. `httpRequest` sends it with reads
    // and changes alike, so an id from a list and a later request that uses it follow the same
    // preference.
    capabilities = parseOpenApiSpec(
      DOCUMENT,
      'microsoft_365',
      'graph',
      `${address('microsoft-graph')}/v1.0`,
    ).map(capability => ({
      ...capability,
      // Otherwise a mail gets another id when it is moved to another folder.
      headers: { prefer: 'IdType="ImmutableId"' },
    }))
    console.log(`[MicrosoftGraph] Parsed ${capabilities.length} capabilities from curated spec`)
  }
  // Every caller gets the same array, not a copy.
  return capabilities
}
