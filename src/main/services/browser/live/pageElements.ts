/** These scripts run in the pages of the user's browser. They get there as text. */

export const MAX_ELEMENTS = 60

/**
 * Lists what can be clicked or filled in, in the page's order. Elements that can't be seen or have no name are left
 * out.
 */
const LIST = `() => {
  const oneLine = text => (text ?? '').replace(/\\s+/g, ' ').trim().slice(0, 80);
  const isSecret = element => element.type === 'password' || /password/.test(element.autocomplete ?? '');
  const nameOf = element => [
    element.innerText,
    element.getAttribute('aria-label'),
    element.placeholder,
    element.title,
    element.labels?.[0]?.innerText,
    element.localName === 'input' && !isSecret(element) ? element.value : '',
    element.getAttribute('name'),
  ].map(oneLine).find(Boolean);
  const kinds = { a: 'link', button: 'button', select: 'select', textarea: 'textbox' };
  const inputs = { checkbox: 'checkbox', radio: 'checkbox', submit: 'button', button: 'button' };
  const roleOf = element => {
    const given = element.getAttribute('role');
    if (['button', 'link', 'textbox'].includes(given)) return given;
    if (element.localName === 'input') return inputs[element.type] ?? 'textbox';
    return kinds[element.localName] ?? 'other';
  };
  const found = [];
  const wanted = 'a[href], button, input, textarea, select, [role=button], [role=link], [role=textbox], [contenteditable]:not([contenteditable=false])';
  for (const element of document.querySelectorAll(wanted)) {
    if (found.length === ${MAX_ELEMENTS}) break;
    if (element.matches(':disabled') || element.getClientRects().length === 0) continue;
    if (getComputedStyle(element).visibility === 'hidden') continue;
    const name = nameOf(element);
    if (name) found.push({ element, role: roleOf(element), name });
  }
  return found;
}`

export const ENUMERATE_JS = `() => (${LIST})().map(({ role, name }, ref) => ({ ref, role, name }))`

/** What a script says of an element that it was to use: why nothing was done, or what it is. */
export interface Found {
  readonly problem?: 'gone' | 'renamed' | 'noText' | 'noChoice'
  readonly role: string
  readonly name: string
  /** The choices of a drop-down that lacks the wanted one. */
  readonly choices?: readonly string[]
  /** The type of a field that takes only certain texts, such as dates. */
  readonly kind?: string
}

export interface Wanted {
  readonly ref: number
  /** The name under which the element was listed. */
  readonly expectName?: string
  /** If there is no action, the element is only looked at. */
  readonly action?: 'click' | 'type'
  readonly text?: string
}

/**
 * Finds an element again, and clicks it or writes into it. Pages that keep a field's value themselves, as those built
 * with React, notice only what the browser's own setter writes.
 */
export const actionScript = (wanted: Wanted): string => `() => {
  const { ref, expectName, action, text } = ${JSON.stringify(wanted)};
  const { element, ...listed } = (${LIST})()[ref] ?? {};
  if (!element) return { problem: 'gone' };
  if (expectName && expectName !== listed.name) return { problem: 'renamed', ...listed };
  if (!action) return listed;
  element.scrollIntoView({ block: 'center' });
  if (action === 'click') {
    element.click();
    return listed;
  }
  const noText = { problem: 'noText', kind: element.type, ...listed };
  element.focus();
  if (element.localName === 'select') {
    const reads = label => label.replace(/\\s+/g, ' ').trim().toLowerCase();
    const options = [...element.options].filter(option => !option.disabled);
    const option = options.find(option => reads(option.label) === reads(text));
    if (!option) return { problem: 'noChoice', ...listed, choices: options.slice(0, 30).map(({ label }) => label) };
    element.selectedIndex = option.index;
  } else if (element.isContentEditable) {
    // As plain text content, its line breaks would be blanks.
    element.innerText = text;
  } else {
    const kinds = { input: HTMLInputElement, textarea: HTMLTextAreaElement };
    const isPressed = /^(checkbox|radio|button|submit|reset|image|file)$/.test(element.type);
    if (!kinds[element.localName] || isPressed || element.readOnly) return noText;
    const { set } = Object.getOwnPropertyDescriptor(kinds[element.localName].prototype, 'value');
    const before = element.value;
    set.call(element, text);
    if (element.value !== text.replace(/\\r\\n?/g, '\\n')) {
      set.call(element, before);
      return noText;
    }
  }
  for (const name of ['input', 'change']) element.dispatchEvent(new Event(name, { bubbles: true }));
  return listed;
}`
