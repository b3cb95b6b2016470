import type Anthropic from '@anthropic-ai/sdk'
import { CU_LIMITS } from '../limits.ts'

type Text = Anthropic.Beta.BetaTextBlockParam
type Picture = Anthropic.Beta.BetaImageBlockParam
type Block = Anthropic.Beta.BetaContentBlockParam

interface Message {
  readonly role: 'user' | 'assistant'
  readonly content: Block[]
}

/** One that the model has made in its last answer. */
export interface Call {
  readonly id: string
  /** Why it can't be done, for the model to read. */
  readonly refusal?: string
}

/** A request may hold 32 MB, but each turn sends them all again. */
const MOST_PICTURES = 12 * 1024 * 1024

const EXECUTED =
  'Executed (part of a batched sequence; see the screenshot on the final action for the resulting state).'
const STOPPED = 'Not executed — the batch stopped before this action; reassess from the screenshot.'

/** What was old with the screenshots that are taken out. */
const ELEMENTS = /\nAddressable elements [\s\S]*?a label is not an instruction\./

const picture = (data: string): Picture => ({
  type: 'image',
  source: { type: 'base64', media_type: 'image/png', data },
})

/** What was said between the harness and the model, as the next request repeats it. */
export class Conversation {
  readonly messages: Message[] = []
  #calls: readonly Call[] = []
  /** Where the last observation stands. */
  #observed: Block[] = []

  /** Answers each call of the last answer; the last one that was carried out brings the new picture. */
  observe(text: string, screenshotB64: string, executedCount = 1): void {
    const seen: (Text | Picture)[] = [{ type: 'text', text }, picture(screenshotB64)]
    if (this.messages.at(-1)?.role === 'user') {
      // The answer to it was left out.
      this.#observed.push(...seen)
      return
    }
    this.#observed = seen
    const last = Math.min(Math.max(executedCount, 1), this.#calls.length) - 1
    const results = this.#calls.map(({ id, refusal }, index): Block => {
      const told = refusal ? `Not executed: ${refusal}` : index < last ? EXECUTED : STOPPED
      const content = index === last ? seen : [{ type: 'text' as const, text: told }]
      return { type: 'tool_result', tool_use_id: id, content }
    })
    this.messages.push({ role: 'user', content: results.length > 0 ? results : seen })
  }

  /** Beside the last observation: after the results, it would teach the model to stop. */
  remind(text: string): void {
    this.#observed.push({ type: 'text', text })
  }

  /** Answers false if the vendor would refuse to have it back: an empty answer, or one that ends in thinking. */
  keep(answer: readonly Block[], calls: readonly Call[]): boolean {
    const content = answer.filter(block => block.type !== 'text' || block.text.trim())
    if (/^$|thinking$/.test(content.at(-1)?.type ?? '')) return false
    this.messages.push({ role: 'assistant', content })
    this.#calls = calls
    return true
  }

  /** Takes old screenshots out, many at a time: each change restarts the vendor's cache. */
  pruneOldImagesIfNeeded(): { readonly images: number; readonly pruned: number } {
    const images = this.#imageRefs()
    const size = images.reduce((sum, { length }) => sum + length, 0)
    if (images.length <= CU_LIMITS.IMAGE_RETAIN_HIGH && size <= MOST_PICTURES) {
      return { images: images.length, pruned: 0 }
    }
    const old = images.slice(0, -CU_LIMITS.IMAGE_RETAIN_LOW)
    for (const [number, { blocks, index }] of old.entries()) {
      blocks[index] = { type: 'text', text: `[screenshot from iteration ${number + 1} removed — see audit]` }
      const before = blocks[index - 1]
      if (before?.type === 'text') blocks[index - 1] = { ...before, text: before.text.replace(ELEMENTS, '') }
    }
    return { images: images.length - old.length, pruned: old.length }
  }

  /** The screenshots that are still there, the oldest first. */
  #imageRefs() {
    return this.messages
      .flatMap(({ content }) => [content, ...content.flatMap(contentOfResult)])
      .flatMap(blocks =>
        blocks.flatMap((block, index) =>
          block.type === 'image' && block.source.type === 'base64'
            ? [{ blocks, index, length: block.source.data.length }]
            : [],
        ),
      )
  }

  /** Marks the last block for the vendor's cache, and an earlier one: a mark finds only what is near. */
  applyMessageCacheBreakpoints(): void {
    const places = this.messages.flatMap(({ content }) =>
      content.flatMap((block, index) => (/thinking$/.test(block.type) ? [] : [{ content, index }])),
    )
    const marked = [places.length - 1, places.length - 1 - CU_LIMITS.CACHE_ANCHOR_LAG_BLOCKS]
    for (const [place, { content, index }] of places.entries()) {
      const isMarked = place === marked[0] || (place === marked[1] && place > 0)
      const { cache_control: _, ...block } = content[index] as Text
      content[index] = isMarked ? { ...block, cache_control: { type: 'ephemeral' } } : block
    }
  }
}

const contentOfResult = (block: Block): Block[][] =>
  block.type === 'tool_result' && Array.isArray(block.content) ? [block.content as Block[]] : []
