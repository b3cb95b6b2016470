import type { RestAction } from '../../../../contract/index.ts'

export interface ParamDef {
  readonly name: string
  readonly location: string
  readonly required: boolean
  readonly description?: string
  readonly type: string
  readonly enum?: readonly string[]
  readonly default?: unknown
}

/** The shape of a request's body, as far as it is known. */
export interface BodySchema {
  readonly type?: string
  readonly description?: string
  readonly enum?: readonly string[]
  readonly properties?: Readonly<Record<string, BodySchema>>
  readonly items?: BodySchema
  readonly required?: readonly string[]
}

/** One operation of an outside service, as data made from the service's published description. */
export interface Capability {
  /**
   * Unique within its service. An id such as `batch/part` means one kind of request that the operation `batch` takes.
   */
  readonly id: string
  readonly platformId: string
  readonly productId: string
  readonly httpMethod: string
  /** The beginning of its address, without a slash at the end. */
  readonly baseUrl: string
  /** The rest of its address, with places for values: {name}, or {+name} for a value that may contain slashes. */
  readonly path: string
  readonly pathParams: readonly ParamDef[]
  readonly queryParams: readonly ParamDef[]
  readonly bodySchema?: BodySchema
  readonly headers?: Readonly<Record<string, string>>
  readonly description: string
  readonly safety: RestAction['safety']
}
