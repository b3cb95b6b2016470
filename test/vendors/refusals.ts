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

/** The refusal as this vendor words it. */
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
      return { error: { code: status, message, metadata: {} } }
    default:
      return { error: { message, type: 'invalid_request_error', param: null, code } }
  }
}

/** Two vendors don't say by the status that it is the key. */
export const wrongKey = (vendor: string): Refusal => [
  vendor === 'google' || vendor === 'xai' ? 400 : 401,
  'invalid_api_key',
  'Incorrect API key provided.',
]

export const invalid = (reason: string): Refusal => [400, 'invalid_request_error', reason]

/** How a vendor says that it doesn't have a model. Most say it as OpenAI does. */
const UNKNOWN_MODEL: Readonly<Record<string, readonly [status: number, code: string]>> = {
  google: [404, 'NOT_FOUND'],
  mistral: [400, 'invalid_model'],
  perplexity: [400, 'invalid_model'],
  together: [400, 'model_not_available'],
  openrouter: [400, 'invalid_request_error'],
  deepseek: [400, 'invalid_request_error'],
}

/** The fields that the two vendors know that refuse all others. */
const KNOWN_FIELDS = [
  ...['model', 'messages', 'max_tokens', 'stream', 'temperature', 'top_p', 'stop', 'n'],
  ...['tools', 'tool_choice', 'parallel_tool_calls', 'response_format', 'reasoning_effort'],
]

/** What is refused in a request for text, as the real vendor refuses it. */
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
  return RULES[vendor]?.(body, known) ?? null
}

const RULES: Readonly<Record<string, (body: Body, model: Model) => Refusal | null>> = {
  anthropic({ model, max_tokens, thinking, messages, ...body }) {
    const sampling = ['temperature', 'top_p', 'top_k'].find(field => field in body)
    if (sampling) return invalid(`${sampling}: this parameter is not supported`)
    if (!max_tokens) return invalid('max_tokens: Field required')
    if (messages.some(({ content }: Body) => typeof content === 'string' && !content.trim())) {
      return invalid('messages: text content blocks must contain non-whitespace text')
    }
    const [, major = 4, minor = 0] = /-(\d)(?:-(\d))?(?:-|$)/.exec(model) ?? []
    const isNewer = Number(major) * 10 + Number(minor) >= 47
    if (thinking && isNewer !== (thinking.type === 'adaptive')) {
      return invalid(`thinking.type: ${thinking.type} is not supported by this model`)
    }
    const budget = thinking?.budget_tokens ?? 1024
    if (budget < 1024) return invalid('thinking.budget_tokens: must be at least 1024')
    return budget < max_tokens ? null : thinking && invalid('max_tokens must be greater than budget_tokens')
  },

  openai({ model, tools, reasoning_effort, ...body }) {
    const thinks = /^(o\d|gpt-[56])/.test(model)
    if (thinks && 'max_tokens' in body) return unsupported('max_tokens', 'use max_completion_tokens')
    if (!thinks && reasoning_effort) return unsupported('reasoning_effort', 'leave it out')
    const isNewest = /^gpt-(5\.6|6)/.test(model)
    if (tools && isNewest && (reasoning_effort !== 'none' || model.startsWith('gpt-6-astra'))) {
      return unsupported('tools', 'function tools need the reasoning effort none')
    }
    return null
  },

  mistral: body => unknownField(body, [422, 'extra_forbidden', 'Extra inputs are not permitted']),
  google: body =>
    unknownField(body, [400, 'INVALID_ARGUMENT', 'Invalid JSON payload received. Unknown name']),

  perplexity({ messages }) {
    const roles = messages.map(({ role }: Body) => role).filter((role: string) => role !== 'system')
    const isInTurn = roles.every((role: string, index: number) => role === ['user', 'assistant'][index % 2])
    return isInTurn ? null : invalid('user messages should alternate with assistant messages')
  },

  ollama({ model, think, tools }, { capabilities }) {
    if (!capabilities.includes('completion')) return [400, '', `"${model}" does not support chat`]
    if (think && !capabilities.includes('thinking')) return [400, '', `"${model}" does not support thinking`]
    if (tools && !capabilities.includes('tools')) return [400, '', `"${model}" does not support tools`]
    return null
  },
}

const unsupported = (field: string, instead: string): Refusal => [
  400,
  'unsupported_parameter',
  `Unsupported parameter: '${field}' is not supported with this model: ${instead}.`,
]

function unknownField(body: Body, [status, code, reason]: Refusal): Refusal | null {
  const field = Object.keys(body).find(name => !KNOWN_FIELDS.includes(name))
  return field ? [status, code, `${reason}: "${field}"`] : null
}
