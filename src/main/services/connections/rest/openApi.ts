/*
 * Turns an OpenAPI document into a flat list of capabilities. For each path, the parameters that
 * its operations share are read first, then merged with those of each operation, and the schema of
 * a JSON body is copied with its references resolved. The inner functions all work on the one
 * document passed in, and nothing is kept between calls.
 */
import type { BodySchema, Capability, ParamDef } from './capability.ts'

interface Reference {
  readonly $ref?: string
}

export interface Schema extends Reference {
  readonly type?: string
  readonly description?: string
  readonly default?: unknown
  readonly properties?: Readonly<Record<string, Schema>>
  readonly items?: Schema
  readonly required?: readonly string[]
}

interface Parameter extends Reference {
  readonly name?: string
  readonly in?: string
  readonly required?: boolean
  readonly description?: string
  readonly schema?: Schema
}

/**
 * Keyed by media type. Only `application/json` is read, so a body of another type leaves
 * `bodySchema` undefined.
 */
interface Body extends Reference {
  readonly content?: Readonly<Record<string, { readonly schema?: Schema }>>
}

export interface Operation {
  readonly operationId?: string
  readonly summary?: string
  readonly description?: string
  readonly deprecated?: boolean
  readonly parameters?: readonly Parameter[]
  readonly requestBody?: Body
}

/**
 * This order, not the document's, is that of the operations within one path. Other keys of a path,
 * such as `head`, are passed over.
 */
const METHODS = ['get', 'post', 'put', 'patch', 'delete'] as const

type Path = Readonly<Partial<Record<(typeof METHODS)[number], Operation>>> & {
  readonly parameters?: readonly Parameter[]
}

/** The parts of an OpenAPI 3 description that are read. */
export interface OpenApiDocument {
  readonly paths: Readonly<Record<string, Path>>
  readonly components?: unknown
}

/** How many levels of a schema are read. Below that, descriptions only repeat themselves. */
const DEEPEST = 5

/** All operations that aren't deprecated, in the document's order. */
export function parseOpenApiSpec(
  document: OpenApiDocument,
  platformId: string,
  productId: string,
  baseUrl: string,
): Capability[] {
  /** Replaces a reference with what it refers to. Only references within the document can be followed. */
  function follow<T extends Reference>(value: T | undefined): T | undefined {
    if (!value?.$ref) return value
    if (!value.$ref.startsWith('#/')) return undefined
    // '#/components/schemas/Event' becomes components, schemas, Event, and each name leads one
    // step down from the document. A missing step gives undefined instead of throwing.
    const names = value.$ref.slice(2).split('/')
    // biome-ignore lint/suspicious/noExplicitAny: what a reference leads to has the type of who refers to it
    return names.reduce((place: any, name) => place?.[name], document)
  }

  function toParamDef(entry: Parameter): ParamDef[] {
    const { name, in: location, required, description, schema } = follow(entry) ?? entry
    // Parameters in headers or cookies are dropped: `flatMap` makes nothing of an empty list.
    if (!name || (location !== 'path' && location !== 'query')) return []
    const { type = 'string', default: usual } = follow(schema) ?? {}
    // One in the path counts as required even if the document doesn't say so, since the address
    // can't be built without it.
    return [{ name, location, required: required ?? location === 'path', description, type, default: usual }]
  }

  function toJsonSchema(schema: Schema | undefined, depth = 0): BodySchema | undefined {
    // The limit also ends schemas that refer to themselves, which would otherwise recurse forever.
    const found = depth > DEEPEST ? undefined : follow(schema)
    if (!found) return undefined
    const { type, description, properties, items, required } = found
    // Below the limit, a field keeps its name with an empty schema, so that `required` still names
    // fields that exist.
    const deeper = (inner: Schema) => toJsonSchema(inner, depth + 1) ?? {}
    return {
      ...(type && { type }),
      ...(description && { description }),
      ...(properties && {
        properties: Object.fromEntries(
          Object.entries(properties).map(([name, inner]) => [name, deeper(inner)]),
        ),
      }),
      ...(items && { items: deeper(items) }),
      ...(required && { required }),
    }
  }

  function capabilityOf(path: string, method: string, shared: readonly ParamDef[], operation: Operation) {
    const { operationId, summary, description, parameters = [], requestBody } = operation
    // Without an `operationId`, a GET of /me/events is called `get__me_events`.
    const id = operationId ?? `${method}_${path.replace(/[^A-Za-z0-9]/g, '_')}`
    // An operation's own parameter replaces one of the same name that belongs to the path.
    const params = [
      ...new Map([...shared, ...parameters.flatMap(toParamDef)].map(param => [param.name, param])).values(),
    ]
    // The body itself may be a reference, so it is followed before its content is read;
    // `toJsonSchema` follows the schema. Everything but a GET counts as destructive, even what
    // only creates something.
    const capability: Capability = {
      id,
      platformId,
      productId,
      httpMethod: method.toUpperCase(),
      baseUrl: baseUrl.replace(/\/$/, ''),
      path,
      pathParams: params.filter(({ location }) => location === 'path'),
      queryParams: params.filter(({ location }) => location === 'query'),
      bodySchema: toJsonSchema(follow(requestBody)?.content?.['application/json']?.schema),
      description: (summary ?? description ?? id).slice(0, 200),
      safety: method === 'get' ? 'read_only' : 'destructive',
    }
    return capability
  }

  return Object.entries(document.paths).flatMap(([path, operations]) => {
    const shared = (operations.parameters ?? []).flatMap(toParamDef)
    return METHODS.flatMap(method => {
      const operation = operations[method]
      return operation && !operation.deprecated ? [capabilityOf(path, method, shared, operation)] : []
    })
  })
}
