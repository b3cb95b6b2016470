import type { RestAction } from '../../../../contract/index.ts'
import { type AddressName, address } from '../../../frame/addresses/index.ts'
import { ExplainedError } from '../../../frame/errors/index.ts'
import { getJson } from '../../../frame/http/index.ts'
import { brief, isForUse } from './brief.ts'
import type { BodySchema, Capability, ParamDef } from './capability.ts'

interface Api {
  readonly host: AddressName
  readonly document: string
}

/** The Google products whose operations are read from their published descriptions. */
export const GOOGLE_DISCOVERY_URLS: Readonly<Record<string, Api>> = {
  google_docs: { host: 'google-docs', document: '/$discovery/rest?version=v1' },
  google_sheets: { host: 'google-sheets', document: '/$discovery/rest?version=v4' },
  google_drive: { host: 'google-apis', document: '/discovery/v1/apis/drive/v3/rest' },
  google_slides: { host: 'google-slides', document: '/$discovery/rest?version=v1' },
  google_calendar: { host: 'google-apis', document: '/discovery/v1/apis/calendar/v3/rest' },
  google_meet: { host: 'google-meet', document: '/$discovery/rest?version=v2' },
}

/** Operations that only read, although they are sent as POST. */
const READ_ONLY_POST_OVERRIDES: readonly string[] = [
  'freebusy.query',
  'spreadsheets.values.batchGetByDataFilter',
  'spreadsheets.getByDataFilter',
]

/** Operations that take a list of requests, with the name of the schema that lists their kinds. */
const BATCH_UPDATE_REQUEST_SCHEMAS: Readonly<Record<string, string>> = {
  'documents.batchUpdate': 'Request',
  'spreadsheets.batchUpdate': 'Request',
  'presentations.batchUpdate': 'Request',
}

/** Defaults in place of those in the description. Without the last two, Google knows nothing of a company's shared drives. */
const GOOGLE_PARAM_DEFAULTS: Readonly<Record<string, string>> = {
  calendarId: 'primary',
  supportsAllDrives: 'true',
  includeItemsFromAllDrives: 'true',
}

interface Schema {
  readonly type?: string
  readonly description?: string
  readonly enum?: readonly string[]
  readonly readOnly?: boolean
  readonly $ref?: string
  readonly properties?: Readonly<Record<string, Schema>>
  readonly items?: Schema
}

interface Method {
  readonly httpMethod?: string
  readonly path?: string
  readonly description?: string
  readonly parameters?: Readonly<Record<string, Partial<Omit<ParamDef, 'name'>>>>
  readonly request?: { readonly $ref?: string }
}

interface Resource {
  readonly methods?: Readonly<Record<string, Method>>
  readonly resources?: Resources
}
type Resources = Readonly<Record<string, Resource>>

interface DiscoveryDocument {
  readonly baseUrl?: string
  readonly rootUrl?: string
  readonly servicePath?: string
  readonly schemas?: Readonly<Record<string, Schema>>
  readonly resources?: Resources
}

const lists = new Map<string, Promise<readonly Capability[]>>()

/** The operations of a product by their ids. They are read only once. Empty if the product isn't one of the above. */
export async function getDiscoveryCapabilities(productId: string): Promise<readonly Capability[]> {
  const api = GOOGLE_DISCOVERY_URLS[productId]
  if (!api) return []
  const known = lists.get(productId)
  if (known) return known
  const list = readList(productId, api)
  lists.set(productId, list)
  // After a failure, the next call tries again.
  list.catch(() => lists.delete(productId))
  return list
}

export async function getDiscoveryActions(productId: string): Promise<RestAction[]> {
  return (await getDiscoveryCapabilities(productId)).map(toAction)
}

export const toAction = ({ id, description, safety }: Capability): RestAction => ({
  name: id,
  description,
  safety,
})

async function readList(productId: string, { host, document: path }: Api): Promise<readonly Capability[]> {
  const document = await getJson<DiscoveryDocument>(address(host) + path, { service: 'Google' })
  if (!document.resources) {
    throw new ExplainedError(`Google's description of ${productId} holds nothing. Try again later.`)
  }
  const { baseUrl = (document.rootUrl ?? '') + (document.servicePath ?? '') } = document
  // The host is the one that is named here, whatever the document says, since the user's token is sent to it.
  const base = (address(host) + (URL.parse(baseUrl)?.pathname ?? '')).replace(/\/$/, '')
  const found = extractCapabilities(document.resources, '', {
    productId,
    baseUrl: base,
    schemas: document.schemas ?? {},
  })
  const capabilities = found.sort((one, other) => one.id.localeCompare(other.id))
  console.log(
    `[Discovery] Parsed ${capabilities.length} capabilities for ${productId} (including batchUpdate sub-requests)`,
  )
  return capabilities
}

interface Product {
  readonly productId: string
  readonly baseUrl: string
  readonly schemas: Readonly<Record<string, Schema>>
}

function extractCapabilities(resources: Resources, parent: string, product: Product): Capability[] {
  return Object.entries(resources).flatMap(([name, { methods = {}, resources: nested = {} }]) => {
    const path = parent + name
    const own = Object.entries(methods).flatMap(([method, described]) => {
      // If there is a PATCH as well, it is used: PUT would delete every field that isn't sent.
      const { httpMethod } = described.httpMethod === 'PUT' && methods.patch ? methods.patch : described
      const capability = capabilityOf(`${path}.${method}`, { ...described, httpMethod }, product)
      return [capability, ...expandBatchUpdateCapabilities(capability, product)]
    })
    return [...own, ...extractCapabilities(nested, `${path}.`, product)]
  })
}

function capabilityOf(id: string, method: Method, { productId, baseUrl, schemas }: Product): Capability {
  const httpMethod = (method.httpMethod ?? 'GET').toUpperCase()
  const params = Object.entries(method.parameters ?? {}).map(buildParamDef)
  const schema = schemas[method.request?.$ref ?? '']
  const { parents, ...others } = schema?.properties ?? {}
  // Where a file is moved by a parameter, Google refuses its folders among its fields.
  const body = method.parameters?.addParents ? { ...schema, properties: others } : schema
  return {
    id,
    platformId: productId,
    productId,
    httpMethod,
    baseUrl,
    path: method.path ?? '',
    pathParams: params.filter(({ location }) => location === 'path'),
    queryParams: params.filter(({ location }) => location !== 'path'),
    bodySchema: schemaToJsonSchema(body, schemas, httpMethod === 'POST'),
    description: (method.description || id).slice(0, 200),
    safety: httpMethod === 'GET' || READ_ONLY_POST_OVERRIDES.includes(id) ? 'read_only' : 'destructive',
  }
}

const buildParamDef = ([name, given]: [string, Partial<Omit<ParamDef, 'name'>>]): ParamDef => ({
  name,
  location: given.location ?? 'query',
  required: given.required ?? false,
  ...brief(given),
  default: GOOGLE_PARAM_DEFAULTS[name] ?? given.default,
})

/** How many levels of a body's schema are written out. Deeper ones are only named. */
const DEEPEST = 3

/** Whom a file is shared with. Google calls these “Output only”, and refuses a new permission without them. */
const SHARED_WITH = ['emailAddress', 'domain']

function schemaToJsonSchema(
  schema: Schema | undefined,
  schemas: Product['schemas'],
  isNew = false,
): BodySchema | undefined {
  function inner({ $ref = '', ...own }: Schema, depth: number): BodySchema {
    const { properties, items, ...found } = { ...schemas[$ref], ...own }
    const told = brief(found)
    if (depth > DEEPEST) return { ...told, description: [$ref, told.description].filter(Boolean).join('. ') }
    return {
      ...told,
      ...(properties && { properties: fieldsOf(properties, depth) }),
      ...(items && { items: inner(items, depth + 1) }),
    }
  }
  const fieldsOf = (properties: Product['schemas'], depth: number) =>
    Object.fromEntries(
      Object.entries(properties).flatMap(([name, field]) => {
        const isWanted = isNew && depth === 0 && 'role' in properties && SHARED_WITH.includes(name)
        const told = isWanted
          ? { ...field, readOnly: false, description: field.description?.replace(/^Output only\. /, '') }
          : field
        return isForUse(told) ? [[name, inner(told, depth + 1)]] : []
      }),
    )

  if (schema?.type !== 'object' || !schema.properties) return undefined
  return { type: 'object', description: schema.description, properties: fieldsOf(schema.properties, 0) }
}

/** Makes a capability of each kind of request that an operation takes. */
function expandBatchUpdateCapabilities(parent: Capability, { schemas }: Product): Capability[] {
  const kinds = schemas[BATCH_UPDATE_REQUEST_SCHEMAS[parent.id] ?? '']?.properties ?? {}
  return Object.entries(kinds).map(([name, { $ref = '', description }]) => ({
    ...parent,
    id: `${parent.id}/${name}`,
    description: description ?? schemas[$ref]?.description ?? `${name} sub-request within ${parent.id}`,
    bodySchema: schemaToJsonSchema(schemas[$ref], schemas),
    safety: 'destructive',
  }))
}
