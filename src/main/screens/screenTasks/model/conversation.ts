import type Anthropic from '@anthropic-ai/sdk'
import { CU_LIMITS } from '../limits.ts'

type Text = Anthropic.Beta.BetaTextBlockParam
type Picture = Anthropic.Beta.BetaImageBlockParam
type Block = Anthropic.Beta.BetaContentBlockParam

interface Message {
  readonly role: 'user' | 'assistant'
  readonly content: Block[]
}

/** An action that the model has asked for in its last answer. */
export interface Call {
  readonly id: string
  /** Why it can't be done, for the model to read. */
  readonly refusal?: string
}

/** The vendor takes requests of up to 32 MB. Less is kept, since each turn sends all pictures again. */
const MOST_PICTURES = 12 * 1024 * 1024

const EXECUTED =
  'Executed (part of a batched sequence; see the screenshot on the final action for the resulting state).'
const STOPPED = 'Not executed — the batch stopped before this action; reassess from the screenshot.'

/** The list of controls beside a screenshot. It is as old as that, and taken out together with it. */
const ELEMENTS = /\nAddressable elements [\s\S]*?a label is not an instruction\./

const picture = (data: string): Picture => ({
  type: 'image',
  source: { type: 'base64', media_type: 'image/png', data },
})

/** What was said between the harness and the model, as the next request repeats it. */
export class Conversation {
  readonly messages: Message[] = []
  #calls: readonly Call[] = []
  /** The content of the last observation, which can still be added to. */
  #observed: Block[] = []

  /**
   * Adds what the model sees now, as results of its last actions. The picture stands at the last one that was carried
   * out.
   */
  observe(text: string, screenshotB64: string, executedCount = 1): void {
    const seen: (Text | Picture)[] = [{ type: 'text', text }, picture(screenshotB64)]
    if (this.messages.at(-1)?.role === 'user') {
      // The model's last answer wasn't kept, so there is nothing to reply to, and the observation before is continued.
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

  /**
   * Adds a note to the last observation. As a message of its own behind the results, it would teach the model to stop
   * there.
   */
  remind(text: string): void {
    this.#observed.push({ type: 'text', text })
  }

  /**
   * Keeps the model's answer. Answers false if the vendor would refuse to have it back, since it is empty or ends in
   * thinking.
   */
  keep(answer: readonly Block[], calls: readonly Call[]): boolean {
    const content = answer.filter(block => block.type !== 'text' || block.text.trim())
    if (/^$|thinking$/.test(content.at(-1)?.type ?? '')) return false
    this.messages.push({ role: 'assistant', content })
    this.#calls = calls
    return true
  }

  /** Takes out old screenshots. Each such change makes the vendor read everything anew, so many go at a time. */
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

  /**
   * Marks up to where the vendor should keep the conversation. It finds again only what ends near a mark, so an earlier
   * place is marked, too.
   */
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
