import { findModel, type Model } from './models.ts'
import type { Asked } from './vendor.ts'

/** Why a vendor refuses a request: the status, its own word for it, and the reason. */
export type Refusal = readonly [status: number, code: string, reason: string]

type Body = Asked['body']

const ANTHROPIC_CODES: Readonly<Record<number, string>> = {
  400: 'invalid_request_error',
  401: 'authentication_error',
  402: 'billing_error',
  404: 'not_found_error',
  413: 'request_too_large',
  429: 'rate_limit_error',
  529: 'overloaded_error',
}

/** Marks what another vendor has refused, to which the request was only passed on. */
const PASSED_ON = 'passed_on'

/** The body of a refusal, in this vendor's form. */
export function errorBody(vendor: string, [status, code, message]: Refusal): unknown {
  switch (vendor) {
    case 'anthropic':
      return {
        type: 'error',
        error: { type: ANTHROPIC_CODES[status] ?? 'api_error', message },
        request_id: 'req_1',
      }
    case 'ollama':
      return { error: message }
    case 'google':
      return [{ error: { code: status, message, status: code } }]
    case 'mistral':
      return status === 422
        ? { detail: [{ type: code, loc: ['body'], msg: message }] }
        : { object: 'error', message, type: code, param: null, code: null }
    case 'xai':
      return { code, error: message }
    case 'openrouter':
      return code === PASSED_ON
        ? { error: { code: status, message: 'Provider returned error', metadata: { raw: message } } }
        : { error: { code: status, message, metadata: {} } }
    default:
      return { error: { message, type: 'invalid_request_error', param: null, code } }
  }
}

/** What an account may do, where that is less than all. */
export interface Plan {
  /** So many tokens a minute, or in what is called one. The room for an answer counts as if it was used. */
  readonly tokens?: number
  readonly minuteMs?: number
  /** Whether its owner hasn't proved who they are. Then newer models don't stream. */
  readonly isUnproved?: boolean
}

/** Why the account doesn't allow this request. */
export function beyondPlan({ tokens, isUnproved }: Plan, body: Body): Refusal | null {
  const { model, stream } = body
  // To count a request with large pictures takes a while.
  const asked = tokens ? costOf(body) : 0
  if (tokens && asked > tokens) {
    return [
      429,
      'rate_limit_exceeded',
      `Request too large for model \`${model}\` in organization \`org_01\` service tier \`on_demand\` on tokens per minute (TPM): Limit ${tokens}, Requested ${asked}, please reduce your message size and try again. Need more tokens? Upgrade to Dev Tier today at https://console.groq.com/settings/billing`,
    ]
  }
  return isUnproved && stream && /^gpt-[5-9]/.test(model)
    ? [
        400,
        'unsupported_value',
        'Your organization must be verified to stream this model. Please go to: https://platform.openai.com/settings/organization/general and click on Verify Organization. If you just verified, it can take up to 15 minutes for access to propagate.',
      ]
    : null
}

/** What a request counts before it is answered. */
export const costOf = ({ max_tokens = 0, max_completion_tokens = max_tokens, ...body }: Body): number =>
  tokensOf(body) + max_completion_tokens

export const tokensOf = ({ messages }: Body): number => Math.ceil(JSON.stringify(messages).length / 4)

/** How Google refuses what a free key may not do at all. */
export const NOT_IN_PLAN: Refusal = [
  429,
  'RESOURCE_EXHAUSTED',
  `You exceeded your current quota, please check your plan and billing details. For more information on this error, head to: https://ai.google.dev/gemini-api/docs/rate-limits. To monitor your current usage, head to: https://ai.dev/usage?tab=rate-limit. \n* Quota exceeded for metric: generativelanguage.googleapis.com/generate_content_free_tier_requests, limit: 0, model: gemini-3.1-flash-image\nPlease retry in 34.074824224s.`,
]

/** The refusal for a wrong key. Two vendors have the same status for it as for other mistakes. */
export const wrongKey = (vendor: string): Refusal => [
  vendor === 'google' || vendor === 'xai' ? 400 : 401,
  'invalid_api_key',
  'Incorrect API key provided.',
]

export const invalid = (reason: string): Refusal => [400, 'invalid_request_error', reason]

/** How vendors say that they don't have a model. Most do it like OpenAI. */
const UNKNOWN_MODEL: Readonly<Record<string, readonly [status: number, code: string]>> = {
  google: [404, 'NOT_FOUND'],
  mistral: [400, 'invalid_model'],
  perplexity: [400, 'invalid_model'],
  together: [400, 'model_not_available'],
  openrouter: [400, 'invalid_request_error'],
  deepseek: [400, 'invalid_request_error'],
}

/** The fields that two of the vendors accept. They refuse requests with any other. */
const KNOWN_FIELDS = [
  ...['model', 'messages', 'max_tokens', 'stream', 'temperature', 'top_p', 'stop', 'n'],
  ...['tools', 'tool_choice', 'parallel_tool_calls', 'response_format', 'reasoning_effort'],
]

/** What two of the vendors refuse in the definition of a tool. The whole request is refused then. */
const TOOL_RULES: Readonly<Record<string, (tool: Body, at: number) => string | null>> = {
  openai({ function: { name, description = '', parameters } }, at) {
    if (description.length > 1024) {
      return `Invalid 'tools[${at}].function.description': string too long. Expected a string with maximum length 1024, but got a string with length ${description.length} instead.`
    }
    const fault = combinedAtTop(parameters)
      ? "schema must have type 'object' and not have 'oneOf'/'anyOf'/'allOf'/'enum'/'not' at the top level."
      : schemaFault(parameters)
    return fault && `Invalid schema for function '${name}': ${fault}`
  },
  anthropic({ input_schema: schema }, at) {
    const place = `tools.${at}.custom.input_schema`
    if (schema.type !== 'object') return `${place}.type: Field required`
    if (combinedAtTop(schema)) {
      return `${place}: input_schema does not support oneOf, allOf, or anyOf at the top level`
    }
    const isPlain = (name: string) => /^[a-zA-Z0-9_.-]{1,64}$/.test(name)
    if (!Object.keys(schema.properties ?? {}).every(isPlain)) {
      return `${place}.properties: Property keys should match pattern '^[a-zA-Z0-9_.-]{1,64}$'`
    }
    return unknownType(schema)
      ? `${place}: JSON schema is invalid. It must match JSON Schema draft 2020-12`
      : null
  },
}

const combinedAtTop = (schema: Body) => ['anyOf', 'oneOf', 'allOf'].some(name => name in schema)

const unknownType = ({ type }: Body) =>
  [type ?? []].flat().find(each => !/^(string|number|integer|boolean|array|object|null)$/.test(each))

function schemaFault(schema: Body, place: readonly string[] = []): string | null {
  const { type, properties, items, anyOf = [] } = schema
  const context = `In context=(${place
    .map(name => `'${name}', `)
    .join('')
    .trim()}), `
  if (unknownType(schema)) return `${context}'${type}' is not valid under any of the given schemas.`
  if (type === 'array' && !items) return `${context}array schema missing items.`
  if (type === 'object' && !properties) return `${context}object schema missing properties.`
  const inner: [string[], Body][] = [
    ...Object.entries(properties ?? {}).map(([name, field]): [string[], Body] => [
      ['properties', name],
      field,
    ]),
    ...(items ? [[['items'], items] as [string[], Body]] : []),
    ...anyOf.map((each: Body, at: number): [string[], Body] => [['anyOf', String(at)], each]),
  ]
  return inner.reduce<string | null>(
    (fault, [names, field]) => fault ?? schemaFault(field, [...place, ...names]),
    null,
  )
}

/** Why the real vendor would refuse this request for text; null if it wouldn't. */
export function refusalOf(vendor: string, body: Body, models: readonly Model[]): Refusal | null {
  const { model } = body
  if (!model) return [400, 'invalid_request_error', 'model is required']
  const misnamed = (body.tools ?? []).find(
    (tool: Body) => !/^[\w-]{1,64}$/.test((tool.function ?? tool).name),
  )
  if (misnamed)
    return invalid(`tools: '${(misnamed.function ?? misnamed).name}' does not match ^[a-zA-Z0-9_-]{1,64}$`)
  const known = findModel(models, model)
  if (!known) {
    const [status, code] = UNKNOWN_MODEL[vendor] ?? [404, 'model_not_found']
    return [status, code, `The model \`${model}\` does not exist or you do not have access to it.`]
  }
  if (vendor === 'openai' && !known.capabilities.includes('completion')) {
    return [
      404,
      'invalid_request_error',
      'This is not a chat model and thus not supported in the v1/chat/completions endpoint.',
    ]
  }
  const badTool = (body.tools ?? [])
    .filter((tool: Body) => tool.function || tool.input_schema)
    .map((tool: Body, at: number) => TOOL_RULES[vendor]?.(tool, at))
    .find(Boolean)
  if (badTool) return [400, 'invalid_function_parameters', badTool]
  if (vendor === 'openai' && body.tools?.length > 128) {
    return invalid(
      `Invalid 'tools': array too long. Expected an array with maximum length 128, but got an array with length ${body.tools.length} instead.`,
    )
  }
  const outOfTurn = OUT_OF_TURN[vendor]
  if (outOfTurn && !isInTurn(body.messages)) return invalid(outOfTurn)
  return RULES[vendor]?.(body, known) ?? null
}

const TEMPLATE_FAILED =
  'Unable to generate parser for this template. Automatic parser generation failed: \nConversation roles must alternate user/assistant/user/assistant/...'

/** Who refuses two messages of one side in a row. With servers of the user's own, many models' templates do. */
const OUT_OF_TURN: Readonly<Record<string, string>> = {
  perplexity: 'user messages should alternate with assistant messages',
  ollama: TEMPLATE_FAILED,
  lmstudio: TEMPLATE_FAILED,
  custom: TEMPLATE_FAILED,
}

const RULES: Readonly<Record<string, (body: Body, model: Model) => Refusal | null>> = {
  anthropic({ model, max_tokens, thinking, messages, tool_choice, ...body }) {
    const sampling = ['temperature', 'top_p', 'top_k'].find(field => field in body)
    if (sampling) return invalid(`${sampling}: this parameter is not supported`)
    if (!max_tokens) return invalid('max_tokens: Field required')
    if (messages.some(({ content }: Body) => typeof content === 'string' && !content.trim())) {
      return invalid('messages: text content blocks must contain non-whitespace text')
    }
    const [, major = 4, minor = 0] = /-(\d)(?:-(\d))?(?:-|$)/.exec(model) ?? []
    const isNewer = Number(major) * 10 + Number(minor) >= 47
    const isThinking = Number(major) >= 5 && thinking?.type !== 'disabled'
    if (isThinking && tool_choice?.type === 'any') {
      return invalid('Thinking may not be enabled when tool_choice forces tool use.')
    }
    if (thinking?.type === 'disabled') return null
    if (thinking && isNewer !== (thinking.type === 'adaptive')) {
      return invalid(`thinking.type: ${thinking.type} is not supported by this model`)
    }
    const budget = thinking?.budget_tokens ?? 1024
    if (budget < 1024) return invalid('thinking.budget_tokens: must be at least 1024')
    return budget < max_tokens ? null : thinking && invalid('max_tokens must be greater than budget_tokens')
  },

  openai({ model, tools, reasoning_effort, ...body }) {
    const thinks = isThinker(model)
    if (thinks && 'max_tokens' in body) return OLD_LIMIT
    if (!thinks && reasoning_effort) return unsupported('reasoning_effort', 'leave it out')
    const isNewest = /^gpt-(5\.6|6)/.test(model)
    if (tools && isNewest && (reasoning_effort !== 'none' || model.startsWith('gpt-6-astra'))) {
      return unsupported('tools', 'function tools need the reasoning effort none')
    }
    return null
  },

  /** Where the same models are offered by others, and what runs on a server of the user's own. */
  custom({ model, ...body }, { context }) {
    if (isThinker(model) && 'max_tokens' in body) return OLD_LIMIT
    const room = body.max_tokens ?? body.max_completion_tokens ?? 0
    const input = tokensOf(body)
    return input + room > context
      ? invalid(
          `'max_tokens' or 'max_completion_tokens' is too large: ${room}. This model's maximum context length is ${context} tokens and your request has ${input} input tokens (${room} > ${context} - ${input}).`,
        )
      : null
  },

  mistral: body => unknownField(body, [422, 'extra_forbidden', 'Extra inputs are not permitted']),
  google: body =>
    unknownField(body, [400, 'INVALID_ARGUMENT', 'Invalid JSON payload received. Unknown name']),

  deepseek: ({ model, thinking, tool_choice }) =>
    /v4/.test(model) && tool_choice === 'required' && thinking?.type !== 'disabled'
      ? invalid(`${model} does not support this tool_choice`)
      : null,

  qwen: ({ enable_thinking, tool_choice }) =>
    tool_choice === 'required' && enable_thinking !== false
      ? invalid('The tool_choice parameter does not support being set to required in thinking mode')
      : null,

  /** What thinks unasked there can't be told not to. */
  openrouter: ({ model, tool_choice }) =>
    /claude-\w+-5/.test(model) && tool_choice === 'required'
      ? [400, PASSED_ON, 'tool_choice: any is not supported by this model']
      : null,

  ollama({ model, think, tools, options }, { capabilities, memory = Number.POSITIVE_INFINITY }) {
    if (options?.num_ctx > memory) return [500, '', NO_MEMORY]
    if (!capabilities.includes('completion')) return [400, '', `"${model}" does not support chat`]
    if (think && !capabilities.includes('thinking')) return [400, '', `"${model}" does not support thinking`]
    if (tools && !capabilities.includes('tools')) return [400, '', `"${model}" does not support tools`]
    return null
  },
}

function isInTurn(messages: readonly Body[]): boolean {
  const roles = messages.map(({ role }) => role).filter(role => role !== 'system')
  return roles.every((role, index) => role === ['user', 'assistant'][index % 2])
}

const NO_MEMORY =
  'llama-server process has terminated: exit status 1: ggml_aligned_malloc: insufficient memory (attempted to allocate  66.29 MB)\nggml_backend_cpu_buffer_type_alloc_buffer: failed to allocate buffer of size 69505056'

const isThinker = (model: string) => /^(o\d|gpt-[56])/.test(model)

const OLD_LIMIT: Refusal = [
  400,
  'unsupported_parameter',
  "Unsupported parameter: 'max_tokens' is not supported with this model. Use 'max_completion_tokens' instead.",
]

const unsupported = (field: string, instead: string): Refusal => [
  400,
  'unsupported_parameter',
  `Unsupported parameter: '${field}' is not supported with this model: ${instead}.`,
]

function unknownField(body: Body, [status, code, reason]: Refusal): Refusal | null {
  const field = Object.keys(body).find(name => !KNOWN_FIELDS.includes(name))
  return field ? [status, code, `${reason}: "${field}"`] : null
}
