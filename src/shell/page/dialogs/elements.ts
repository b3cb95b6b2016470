// The page gets every function and class in this folder as source text, all in one scope. So each has to be exported,
// and must not refer to anything else.

export function element<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  properties: Partial<HTMLElementTagNameMap[Tag]> = {},
  ...content: (Node | string | false)[]
): HTMLElementTagNameMap[Tag] {
  const made = Object.assign(document.createElement(tag), properties)
  made.append(...content.filter(part => part !== false))
  return made
}

/** A button. `look` is "primary", "destructive" or empty. Enter in a form doesn't press it. */
export function button(label: string, onclick: () => unknown, look = ''): HTMLButtonElement {
  return element('button', { type: 'button', className: `button ${look}`, textContent: label, onclick })
}

export function icon(name: 'folder' | 'file' | 'up' | 'info' | 'question' | 'warning' | 'error'): Element {
  const shapes = {
    folder: 'M2.5 15.5v-11h5l2 2.5h8v8.5z',
    file: 'M5 2.5h6.5L15 6v11.5H5zM11.5 2.5V6H15',
    up: 'M10 16.5v-13M4.5 9 10 3.5 15.5 9',
    info: 'M10 2.5a7.5 7.5 0 1 1 0 15a7.5 7.5 0 1 1 0-15M10 9v5M10 6.2v.01',
    question:
      'M10 2.5a7.5 7.5 0 1 1 0 15a7.5 7.5 0 1 1 0-15M7.8 8a2.2 2.2 0 1 1 3.2 2c-.7.4-1 .8-1 1.6M10 14v.01',
    warning: 'M10 3 18 16.5H2zM10 8.2v3.8M10 14.3v.01',
    error: 'M10 2.5a7.5 7.5 0 1 1 0 15a7.5 7.5 0 1 1 0-15M7.3 7.3l5.4 5.4M12.7 7.3l-5.4 5.4',
  }
  const picture = document.createElementNS('http://www.w3.org/2000/svg', 'svg')
  picture.setAttribute('viewBox', '0 0 20 20')
  picture.setAttribute('class', `icon ${name}`)
  picture.innerHTML = `<path d="${shapes[name]}"/>`
  return picture
}
