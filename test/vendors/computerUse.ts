import type { IncomingHttpHeaders } from 'node:http'
import { signatureOf } from './anthropic.ts'
import { invalid, type Refusal } from './refusals.ts'
import type { Call } from './reply.ts'
import type { Asked } from './vendor.ts'

// Tasks on the screen, as the vendor of their models accepts and refuses them.

type Body = Asked['body']

/** An action of the vendor's own tool, such as `computer('left_click', { coordinate: [640, 400] })`. */
export const computer = (action: string, fields: object = {}): Call => ({
  name: 'computer',
  input: { action, ...fields },
})

/** What the model sees in a request, which is the last observation. */
export function observed({ body }: Asked): { readonly text: string; readonly picture: Buffer } {
  const blocks = blocksIn(body.messages.slice(-1))
  const text = blocks.findLast(({ type }) => type === 'text').text
  const { data } = blocks.findLast(({ type }) => type === 'image').source
  return { text, picture: Buffer.from(data, 'base64') }
}

/** Clicks a control in the observation's list or, with `text`, types into it. */
export function element(asked: Asked, name: string, text?: string): Call {
  const line = observed(asked)
    .text.split('\n')
    .find(each => each.includes(`"${name}"`))
  const ref = Number(/\[(\d+)\]/.exec(line ?? '')?.[1])
  return {
    name: 'element',
    input: { action: text === undefined ? 'click' : 'type', ref, expect: name, text },
  }
}

const TOOL = /^computer_/
const BETAS: Readonly<Record<string, string>> = {
  computer_20251124: 'computer-use-2025-11-24',
  computer_20250124: 'computer-use-2025-01-24',
}
const OLDER = /sonnet-4-5|haiku-4-5/

export const isOnScreen = ({ tools = [] }: Body): boolean => tools.some(({ type }: Body) => TOOL.test(type))

export function refusalOnScreen(body: Body, headers: IncomingHttpHeaders): Refusal | null {
  const { tools = [], system, messages, model } = body
  if (Number(headers['content-length']) > 32 * 1024 * 1024)
    return [413, '', 'Request exceeds the maximum size']
  const beta = headers['anthropic-beta']
  if (beta && !Object.values(BETAS).includes(String(beta)))
    return invalid(`Unexpected value(s) \`${beta}\` for the \`anthropic-beta\` header.`)
  const index = tools.findIndex(({ type }: Body) => TOOL.test(type))
  const tool = tools[index]
  if (tool) {
    const { type, display_width_px: width, display_height_px: height } = tool
    if (BETAS[type] !== beta)
      return invalid(
        `tools.${index}: Input tag '${type}' found using 'type' does not match any of the expected tags`,
      )
    if (OLDER.test(model) !== (type === 'computer_20250124'))
      return invalid(`'${model}' does not support tool types: ${type}.`)
    if (!width || !height) return invalid(`tools.${index}.${type}: display size: Field required`)
  }
  const marked = [...tools, ...(Array.isArray(system) ? system : []), ...blocksIn(messages)].filter(
    block => block.cache_control,
  )
  if (marked.length > 4)
    return invalid(`A maximum of 4 blocks with cache_control may be provided. Found ${marked.length}.`)
  if (blocksIn(messages).some(({ text }) => text && !text.isWellFormed()))
    return invalid('The request body is not valid JSON: no low surrogate in string')
  return refusedMessage(messages) ?? refusedPicture(messages)
}

function refusedMessage(messages: readonly Body[]): Refusal | null {
  for (const [index, { role, content }] of messages.entries()) {
    if (!Array.isArray(content)) continue
    const before = messages[index - 1]?.content
    const reason = faultIn(role, content) ?? faultInResults(Array.isArray(before) ? before : [], content)
    if (reason) return invalid(`messages.${index}: ${reason}`)
  }
  return null
}

function faultIn(role: string, content: readonly Body[]): string | undefined {
  if (content.length === 0) return 'all messages must have non-empty content'
  if (role === 'assistant' && content.at(-1).type === 'thinking') {
    return 'The final block in an assistant message cannot be `thinking`.'
  }
  for (const { type, text, thinking, signature } of content) {
    if (type === 'text' && !text?.trim()) return 'text content blocks must contain non-whitespace text'
    if (type === 'thinking' && signature !== signatureOf(thinking))
      return '`thinking` blocks cannot be modified.'
  }
  return undefined
}

/**
 * Says what is wrong with the results in a message. Each call needs its result in the next message, and each result its
 * call.
 */
function faultInResults(before: readonly Body[], content: readonly Body[]): string | undefined {
  const calls = before.filter(({ type }) => type === 'tool_use').map(({ id }) => id)
  const results = content.filter(({ type }) => type === 'tool_result')
  const answered = results.map(({ tool_use_id: id }) => id)
  const left = calls.filter(id => !answered.includes(id))
  if (left.length > 0) {
    return `\`tool_use\` ids were found without \`tool_result\` blocks immediately after: ${left}.`
  }
  if (answered.some(id => !calls.includes(id)))
    return 'unexpected `tool_use_id` found in `tool_result` blocks'
  if (results.some((result, index) => content[index] !== result))
    return '`tool_result` blocks must come first.'
  const isOddError = ({ is_error: isError, content: told }: Body) =>
    isError && (!told?.length || (Array.isArray(told) && told.some(({ type }) => type !== 'text')))
  return results.some(isOddError) ? 'all content must be type `text` if `is_error` is true' : undefined
}

function refusedPicture(messages: readonly Body[]): Refusal | null {
  const pictures = blocksIn(messages).filter(({ type }) => type === 'image')
  if (pictures.length > 100) return invalid('Too much media: more than 100 images')
  const longest = pictures.length > 20 ? 2000 : 8000
  for (const picture of pictures) {
    if (picture.source.data.length > 10 * 1024 * 1024) return invalid('image exceeds 10 MB maximum')
    const bytes = Buffer.from(picture.source.data.slice(0, 64), 'base64')
    if (bytes.toString('latin1', 1, 4) !== 'PNG') return invalid('Could not process image')
    if (Math.max(bytes.readUInt32BE(16), bytes.readUInt32BE(20)) > longest)
      return invalid(`At least one of the image dimensions exceed max allowed size: ${longest} pixels`)
  }
  return null
}

/** All blocks in these messages, including those inside of results. */
function blocksIn(messages: readonly Body[]): Body[] {
  return messages
    .flatMap(({ content }) => (Array.isArray(content) ? content : []))
    .flatMap(block => [
      block,
      ...(block.type === 'tool_result' && Array.isArray(block.content) ? block.content : []),
    ])
}
