import type { DialogRequests, Question } from '../../dialogs/questions.ts'
import { element } from './elements.ts'
import { FileChooser } from './file-chooser.ts'
import { messageBox } from './message-box.ts'

export type Ask = <Name extends keyof DialogRequests>(
  name: Name,
  ...args: Parameters<DialogRequests[Name]>
) => Promise<Awaited<ReturnType<DialogRequests[Name]>>>

/** The part of `ipcRenderer` that the page gets from its preload. */
interface Renderer {
  invoke(name: string, ...args: unknown[]): Promise<{ value?: unknown; refusal?: string }>
}

export async function startDialog(renderer: Renderer, style: string): Promise<void> {
  const ask = (async (name: string, ...args: unknown[]) => {
    const { value, refusal } = await renderer.invoke(name, ...args)
    if (refusal !== undefined) throw new Error(refusal)
    return value
  }) as Ask

  // Ignores Enter if it was held before the dialog opened. Nobody can have read that yet.
  const dropHeld = (event: KeyboardEvent) => {
    if (!event.repeat || event.key !== 'Enter') return
    event.preventDefault()
    event.stopPropagation()
  }
  document.addEventListener('keydown', dropHeld, true)
  // The page would be replaced by a file that is dropped here.
  for (const name of ['dragover', 'drop']) document.addEventListener(name, event => event.preventDefault())

  const question: Question = await ask('question')
  if (document.readyState === 'loading')
    await new Promise(resolve => document.addEventListener('DOMContentLoaded', resolve))
  document.title = question.title
  document.head.append(element('style', { textContent: style }))
  if (question.kind === 'message') {
    const box = messageBox(question, value => ask('answer', value))
    document.body.replaceChildren(box)
    await document.fonts.ready
    await ask('fit', box.offsetHeight, { width: innerWidth, height: innerHeight })
    box.classList.add('fitted')
  } else {
    await new FileChooser(question, ask).open()
  }
  document.querySelector<HTMLElement>('[autofocus]')?.focus()
  document.body.className = 'ready'
}
