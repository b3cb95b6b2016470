/**
 * Holds interface descriptions as plain data, keyed by the path, and where needed the query, under
 * which each is requested. In a description, `resources` nest to form the name of an operation,
 * such as `spreadsheets.values.append`, and each method gives its path, its parameters and the
 * schema of its body. A `$ref` names a schema in the same description, so a `Request` in Slides is
 * not the one in Docs. The forms vary: Slides has `rootUrl` and `servicePath` where the others
 * have `baseUrl`, and some methods have no `httpMethod`. The constants before it are parameters
 * that several operations share.
 */
const DRIVES = { location: 'query', type: 'boolean', default: 'false' }
/**
 * The parameters of operations on one file. `fileId` fills the placeholder of that name in the
 * path, and `supportsAllDrives` goes into the query: with the id `f1`, `files/{fileId}` becomes
 * `files/f1`, and `?supportsAllDrives=true` may follow. The default is the text `'false'`, not a
 * boolean, although the type says boolean. `files.export` doesn't use this object, because it has
 * no `supportsAllDrives`, and `files.list` takes the query part alone, as it has no file in its
 * path. A change here reaches each operation that uses the object, those on permissions included.
 */
const FILE = {
  fileId: { location: 'path', required: true, type: 'string' },
  supportsAllDrives: DRIVES,
}
const PERMISSION = { ...FILE, permissionId: { location: 'path', required: true, type: 'string' } }

/**
 * Shared by `spreadsheets.get`, `spreadsheets.batchUpdate` and `spreadsheets.values.batchUpdate`.
 * With the id `s1`, the path of the second becomes `v4/spreadsheets/s1:batchUpdate`, so the
 * placeholder ends at its brace and not at a slash. Other operations on a sheet, such as
 * `values.append` and `values.clear`, list no parameters at all, although their paths hold
 * `{spreadsheetId}` and `{range}`. For those, the names can be learned from the path alone, so
 * code that reads these descriptions can't rely on `parameters` being there.
 */
const SPREADSHEET = { spreadsheetId: { location: 'path', required: true, type: 'string' } }

/** Google's descriptions of its interfaces, each with a few of the real operations. */
export const DISCOVERY: Readonly<Record<string, object>> = {
  '/discovery/v1/apis/drive/v3/rest': {
    baseUrl: 'https://www.googleapis.com/drive/v3/',
    schemas: {
      File: {
        type: 'object',
        properties: {
          name: { type: 'string' },
          mimeType: { type: 'string' },
          parents: { type: 'array', items: { type: 'string' } },
        },
      },
      Permission: {
        type: 'object',
        properties: {
          id: { type: 'string', description: 'Output only. The ID of this permission.' },
          type: {
            type: 'string',
            description:
              'The type of the grantee. Supported values include: * `user` * `group` * `domain` * `anyone` When creating a permission, if `type` is `user` or `group`, you must provide an `emailAddress`.',
          },
          emailAddress: {
            type: 'string',
            readOnly: true,
            description:
              'Output only. The email address of the user or group to which this permission refers.',
          },
          domain: {
            type: 'string',
            readOnly: true,
            description: 'Output only. The domain to which this permission refers.',
          },
          role: {
            type: 'string',
            description:
              'The role granted by this permission. Supported values include:  * `owner`\n* `organizer`\n* `fileOrganizer`\n* `writer`\n* `commenter`\n* `reader`',
          },
        },
      },
    },
    resources: {
      about: {
        methods: { get: { path: 'about', description: 'Gets information about the user and their Drive.' } },
      },
      permissions: {
        methods: {
          list: {
            path: 'files/{fileId}/permissions',
            description: 'Lists a file’s permissions.',
            parameters: FILE,
          },
          get: { path: 'files/{fileId}/permissions/{permissionId}', parameters: PERMISSION },
          create: {
            httpMethod: 'POST',
            path: 'files/{fileId}/permissions',
            description: 'Creates a permission for a file or shared drive.',
            parameters: FILE,
            request: { $ref: 'Permission' },
          },
          delete: {
            httpMethod: 'DELETE',
            path: 'files/{fileId}/permissions/{permissionId}',
            description: 'Deletes a permission.',
            parameters: PERMISSION,
          },
        },
      },
      files: {
        methods: {
          list: {
            httpMethod: 'GET',
            path: 'files',
            description: 'Lists the user’s files.',
            parameters: {
              q: { location: 'query', type: 'string' },
              pageSize: { location: 'query', type: 'integer', default: '100' },
              pageToken: { location: 'query', type: 'string' },
              orderBy: {
                location: 'query',
                type: 'string',
                description:
                  'A comma-separated list of sort keys. Valid keys are: * `createdTime`: When the file was created. * `name`: Its name.',
              },
              corpora: { location: 'query', type: 'string' },
              supportsAllDrives: DRIVES,
              includeItemsFromAllDrives: DRIVES,
            },
          },
          create: {
            httpMethod: 'POST',
            path: 'files',
            description: 'Creates a file.',
            request: { $ref: 'File' },
          },
          get: {
            httpMethod: 'GET',
            path: 'files/{fileId}',
            parameters: FILE,
          },
          export: {
            httpMethod: 'GET',
            path: 'files/{fileId}/export',
            parameters: {
              fileId: { location: 'path', required: true, type: 'string' },
              mimeType: { location: 'query', required: true, type: 'string' },
            },
          },
          delete: {
            httpMethod: 'DELETE',
            path: 'files/{fileId}',
            description: 'Permanently deletes a file owned by the user without moving it to the trash.',
            parameters: FILE,
          },
          update: {
            httpMethod: 'PATCH',
            path: 'files/{fileId}',
            parameters: {
              ...FILE,
              addParents: { location: 'query', type: 'string' },
              removeParents: { location: 'query', type: 'string' },
            },
            request: { $ref: 'File' },
          },
        },
      },
    },
  },
  '/discovery/v1/apis/calendar/v3/rest': {
    baseUrl: 'https://www.googleapis.com/calendar/v3/',
    schemas: {
      Event: {
        type: 'object',
        properties: {
          end: { $ref: 'EventDateTime', description: 'The exclusive end time of the event.' },
          start: { $ref: 'EventDateTime' },
          originalStartTime: { $ref: 'EventDateTime' },
          summary: { type: 'string' },
          location: { type: 'string' },
          description: {
            type: 'string',
            description: 'Description of the event. Can contain HTML. Optional.',
          },
          created: { type: 'string', description: 'Creation time of the event. Read-only.' },
          status: {
            type: 'string',
            description:
              'Status of the event. Optional. Possible values are:  \n- "confirmed" - The event is confirmed. \n- "tentative" - The event is tentatively confirmed.',
          },
          attendees: { type: 'array', items: { $ref: 'EventAttendee' } },
          recurrence: { type: 'array', items: { type: 'string' } },
          conferenceData: { $ref: 'ConferenceData' },
          organizer: {
            type: 'object',
            description: 'The organizer of the event. Read-only, except when importing an event.',
            properties: { email: { type: 'string' } },
          },
        },
      },
      ConferenceData: { type: 'object', properties: { createRequest: { type: 'object' } } },
      FreeBusyRequest: {
        type: 'object',
        properties: {
          timeMin: { type: 'string' },
          timeMax: { type: 'string' },
          items: { type: 'array', items: { type: 'object', properties: { id: { type: 'string' } } } },
        },
      },
      EventAttendee: { type: 'object', properties: { email: { type: 'string' } } },
      EventDateTime: { type: 'object', properties: { dateTime: { type: 'string' } } },
    },
    resources: {
      calendarList: { methods: { list: { path: 'users/me/calendarList' } } },
      freebusy: {
        methods: { query: { httpMethod: 'POST', path: 'freeBusy', request: { $ref: 'FreeBusyRequest' } } },
      },
      events: {
        methods: {
          list: {
            path: 'calendars/{calendarId}/events',
            parameters: {
              calendarId: { location: 'path', required: true, type: 'string' },
              maxResults: { location: 'query', type: 'integer' },
              orderBy: { location: 'query', type: 'string' },
              pageToken: { location: 'query', type: 'string' },
              q: { location: 'query', type: 'string' },
              singleEvents: { location: 'query', type: 'boolean' },
              timeMax: { location: 'query', type: 'string' },
              timeMin: { location: 'query', type: 'string' },
              updatedMin: { location: 'query', type: 'string' },
            },
          },
          get: {
            httpMethod: 'GET',
            path: 'calendars/{calendarId}/events/{eventId}',
            parameters: {
              calendarId: { location: 'path', required: true, type: 'string' },
              eventId: { location: 'path', required: true, type: 'string' },
            },
          },
          patch: {
            httpMethod: 'PATCH',
            path: 'calendars/{calendarId}/events/{eventId}',
            description: 'Updates an event. This method supports patch semantics.',
            parameters: {
              sendUpdates: { location: 'query', type: 'string' },
              conferenceDataVersion: { location: 'query', type: 'integer' },
              calendarId: { location: 'path', required: true, type: 'string' },
              eventId: { location: 'path', required: true, type: 'string' },
            },
            request: { $ref: 'Event' },
          },
          update: {
            httpMethod: 'PUT',
            path: 'calendars/{calendarId}/events/{eventId}',
            description: 'Updates an event.',
            parameters: {
              sendUpdates: { location: 'query', type: 'string' },
              conferenceDataVersion: { location: 'query', type: 'integer' },
              calendarId: { location: 'path', required: true, type: 'string' },
              eventId: { location: 'path', required: true, type: 'string' },
            },
            request: { $ref: 'Event' },
          },
          insert: {
            httpMethod: 'POST',
            path: 'calendars/{calendarId}/events',
            description: 'Creates an event.',
            parameters: {
              calendarId: { location: 'path', required: true, type: 'string' },
              sendUpdates: { location: 'query', type: 'string' },
              conferenceDataVersion: { location: 'query', type: 'integer' },
            },
            request: { $ref: 'Event' },
          },
          quickAdd: {
            httpMethod: 'POST',
            path: 'calendars/{calendarId}/events/quickAdd',
            description: 'Creates an event based on a simple text string.',
            parameters: {
              calendarId: { location: 'path', required: true, type: 'string' },
              text: { location: 'query', required: true, type: 'string' },
            },
          },
          delete: {
            httpMethod: 'DELETE',
            path: 'calendars/{calendarId}/events/{eventId}',
            description: 'Deletes an event.',
            parameters: {
              calendarId: { location: 'path', required: true, type: 'string' },
              eventId: { location: 'path', required: true, type: 'string' },
              sendUpdates: { location: 'query', type: 'string' },
            },
          },
        },
      },
    },
  },
  '/slides/$discovery/rest?version=v1': {
    rootUrl: 'https://slides.googleapis.com/',
    servicePath: '',
    schemas: {
      BatchUpdatePresentationRequest: {
        type: 'object',
        properties: { requests: { type: 'array' }, writeControl: { $ref: 'WriteControl' } },
      },
      Request: {
        type: 'object',
        properties: {
          createSlide: { $ref: 'CreateSlideRequest' },
          insertText: { $ref: 'InsertTextRequest' },
          deleteObject: { $ref: 'DeleteObjectRequest' },
          replaceAllText: { $ref: 'ReplaceAllTextRequest' },
        },
      },
      DeleteObjectRequest: { type: 'object', properties: { objectId: { type: 'string' } } },
      ReplaceAllTextRequest: { type: 'object', properties: { containsText: { type: 'object' } } },
      CreateSlideRequest: { type: 'object', description: 'x'.repeat(250), properties: { objectId: {} } },
      InsertTextRequest: { type: 'object', properties: { text: { type: 'string' } } },
    },
    resources: {
      presentations: {
        methods: {
          get: {
            path: 'v1/presentations/{+presentationId}',
            parameters: { presentationId: { location: 'path', required: true, type: 'string' } },
          },
          batchUpdate: {
            httpMethod: 'POST',
            path: 'v1/presentations/{presentationId}:batchUpdate',
            description: 'y'.repeat(250),
            parameters: { presentationId: { location: 'path', required: true, type: 'string' } },
            request: { $ref: 'BatchUpdatePresentationRequest' },
          },
        },
        resources: {
          pages: {
            methods: {
              get: {
                path: 'v1/presentations/{presentationId}/pages/{pageObjectId}',
                parameters: {
                  presentationId: { location: 'path', required: true, type: 'string' },
                  pageObjectId: { location: 'path', required: true, type: 'string' },
                },
              },
            },
          },
        },
      },
    },
  },
  '/meet/$discovery/rest?version=v2': {
    baseUrl: 'https://meet.googleapis.com/',
    schemas: { Space: { type: 'object', properties: { name: {}, config: { type: 'object' } } } },
    resources: {
      spaces: {
        methods: {
          get: { path: 'v2/{+name}', parameters: { name: { location: 'path' } } },
          patch: {
            httpMethod: 'PATCH',
            path: 'v2/{+name}',
            parameters: { name: { location: 'path' } },
            request: { $ref: 'Space' },
          },
        },
      },
      conferenceRecords: {
        methods: {
          get: {
            path: 'v2/{+name}',
            parameters: { name: { location: 'path', required: true, type: 'string' } },
          },
        },
      },
    },
  },
  '/docs/$discovery/rest?version=v1': {
    baseUrl: 'https://docs.googleapis.com/',
    schemas: {
      Document: { type: 'object', properties: { title: { type: 'string' } } },
      Request: {
        type: 'object',
        properties: {
          insertText: { description: 'Inserts text.' },
          replaceAllText: { $ref: 'ReplaceAllTextRequest' },
          deleteContentRange: { $ref: 'DeleteContentRangeRequest' },
          insertPageBreak: { $ref: 'InsertPageBreakRequest' },
          updateTextStyle: { $ref: 'UpdateTextStyleRequest' },
        },
      },
      ReplaceAllTextRequest: {
        type: 'object',
        properties: { replaceText: { type: 'string' }, containsText: { $ref: 'SubstringMatchCriteria' } },
      },
      SubstringMatchCriteria: {
        type: 'object',
        properties: {
          text: { type: 'string' },
          matchCase: { type: 'boolean' },
          searchByRegex: { type: 'boolean' },
        },
      },
      DeleteContentRangeRequest: { type: 'object', properties: { range: { $ref: 'Range' } } },
      InsertPageBreakRequest: { type: 'object', properties: { location: { type: 'object' } } },
      UpdateTextStyleRequest: {
        type: 'object',
        description: 'Update the styling of text.',
        properties: { range: { $ref: 'Range' }, fields: { type: 'string' } },
      },
      Range: {
        type: 'object',
        properties: { startIndex: { type: 'integer' }, endIndex: { type: 'integer' } },
      },
    },
    resources: {
      documents: {
        methods: {
          create: { httpMethod: 'POST', path: 'v1/documents', request: { $ref: 'Document' } },
          get: {
            path: 'v1/documents/{documentId}',
            parameters: {
              documentId: { location: 'path', required: true, type: 'string' },
              includeTabsContent: { location: 'query', type: 'boolean' },
            },
          },
          batchUpdate: {
            httpMethod: 'POST',
            path: 'v1/documents/{documentId}:batchUpdate',
            parameters: { documentId: { location: 'path', required: true, type: 'string' } },
          },
        },
      },
    },
  },
  '/sheets/$discovery/rest?version=v4': {
    baseUrl: 'https://sheets.googleapis.com/',
    schemas: {
      Request: {
        type: 'object',
        properties: {
          deleteDimension: { $ref: 'DeleteDimensionRequest' },
          deleteSheet: { $ref: 'DeleteSheetRequest' },
          sortRange: { $ref: 'SortRangeRequest' },
          findReplace: { description: 'Finds and replaces data in cells.' },
        },
      },
      BatchUpdateSpreadsheetRequest: { type: 'object', properties: { requests: { type: 'array' } } },
      BatchUpdateValuesRequest: {
        type: 'object',
        properties: { valueInputOption: { type: 'string' }, data: { type: 'array' } },
      },
      DeleteSheetRequest: { type: 'object', properties: { sheetId: { type: 'integer' } } },
      SortRangeRequest: {
        type: 'object',
        properties: { range: { type: 'object' }, sortSpecs: { type: 'array' } },
      },
      DeleteDimensionRequest: {
        type: 'object',
        description: 'Deletes a dimension from a sheet.',
        properties: { range: { $ref: 'DimensionRange' } },
      },
      DimensionRange: {
        type: 'object',
        properties: {
          sheetId: { type: 'integer' },
          dimension: { type: 'string' },
          startIndex: { type: 'integer' },
          endIndex: { type: 'integer' },
        },
      },
    },
    resources: {
      spreadsheets: {
        methods: {
          create: { httpMethod: 'POST', path: 'v4/spreadsheets' },
          get: { path: 'v4/spreadsheets/{spreadsheetId}', parameters: SPREADSHEET },
          batchUpdate: {
            httpMethod: 'POST',
            path: 'v4/spreadsheets/{spreadsheetId}:batchUpdate',
            parameters: SPREADSHEET,
            request: { $ref: 'BatchUpdateSpreadsheetRequest' },
          },
          getByDataFilter: { httpMethod: 'POST', path: 'v4/spreadsheets/{spreadsheetId}:getByDataFilter' },
        },
        resources: {
          values: {
            methods: {
              get: { path: 'v4/spreadsheets/{spreadsheetId}/values/{range}' },
              append: { httpMethod: 'POST', path: 'v4/spreadsheets/{spreadsheetId}/values/{range}:append' },
              batchUpdate: {
                httpMethod: 'POST',
                path: 'v4/spreadsheets/{spreadsheetId}/values:batchUpdate',
                parameters: SPREADSHEET,
                request: { $ref: 'BatchUpdateValuesRequest' },
              },
              update: { httpMethod: 'PUT', path: 'v4/spreadsheets/{spreadsheetId}/values/{range}' },
              clear: { httpMethod: 'POST', path: 'v4/spreadsheets/{spreadsheetId}/values/{range}:clear' },
            },
          },
        },
      },
    },
  },
}
