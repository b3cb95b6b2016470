import type { PageElement } from '../types.ts'

/** These scripts run in the pages of the user's browser. They get there as text. */

export const MAX_ELEMENTS = 60

/**
 * Finds all that can be clicked or filled in, in the page's order. Elements that can't be seen or have no name are left
 * out. A name that repeats is followed by what stands around: by the text of the largest element that holds no other of
 * that name, such as the line of a mail.
 */
const LIST = `() => {
  const cut = (text, length) => [...text.slice(0, 2 * length)].slice(0, length).join('');
  const oneLine = text => (text ?? '').replace(/\\s+/g, ' ').trim();
  const isSecret = element => element.type === 'password' || /password/.test(element.autocomplete ?? '');
  const isShown = element =>
    element.getClientRects().length > 0 && getComputedStyle(element).visibility !== 'hidden';
  const nameOf = element => cut([
    element.innerText,
    element.getAttribute('aria-label'),
    element.placeholder,
    element.title,
    element.labels?.[0]?.innerText,
    element.localName === 'input' && !isSecret(element) ? element.value : '',
    element.getAttribute('name'),
  ].map(oneLine).find(Boolean) ?? '', 80);
  const kinds = { a: 'link', button: 'button', select: 'select', textarea: 'textbox' };
  const inputs = { checkbox: 'checkbox', radio: 'checkbox', submit: 'button', button: 'button' };
  const roleOf = element => {
    const given = element.getAttribute('role');
    if (['button', 'link', 'textbox'].includes(given)) return given;
    if (element.localName === 'input') return inputs[element.type] ?? 'textbox';
    return kinds[element.localName] ?? 'other';
  };

  const found = new Set();
  const alike = new Map();
  const wanted = 'a[href], button, input, textarea, select, [role=button], [role=link], [role=textbox], [contenteditable]:not([contenteditable=false])';
  for (const element of document.querySelectorAll(wanted)) {
    if (element.matches(':disabled') || !isShown(element)) continue;
    const name = nameOf(element);
    if (!name) continue;
    const one = { element, role: roleOf(element), name };
    const same = alike.get(name) ?? [];
    // A button inside of a link of the same name is one thing to people, and gets their clicks.
    const around = same.at(-1);
    if (around?.element.contains(element) && ['link', 'button'].includes(around.role)) found.delete(same.pop());
    found.add(one);
    alike.set(name, [...same, one]);
  }

  // In a list of inputs, only what they hold tells the lines apart.
  const heldBy = element => element.localName === 'img' ? element.alt
    : isSecret(element) || !isShown(element) || roleOf(element) !== 'textbox' ? '' : element.value;
  const textOf = (around, element) => {
    const holders = [...around.querySelectorAll('img, input, textarea')].filter(each => each !== element);
    return oneLine([around.innerText, ...holders.map(heldBy)].join(' '));
  };
  const lettersWithout = left => {
    const known = new Map();
    const lettersOf = node => {
      if (node.nodeType === Node.TEXT_NODE) return node.data.replace(/[^\\p{L}]+/gu, '');
      if (node.nodeType !== Node.ELEMENT_NODE || node.matches(left)) return '';
      if (!known.has(node)) known.set(node, Array.from(node.childNodes, lettersOf).join(''));
      return known.get(node);
    };
    return lettersOf;
  };
  const lettersOf = lettersWithout('script, style, [contenteditable]:not([contenteditable=false])');
  const besideControls = lettersWithout('script, style, ' + wanted);
  const placeOf = element => {
    const row = element.closest('li, tr, [role=row], [role=listitem], [role=option]');
    // Some pages are one large table.
    if (row && lettersOf(row).length <= 1000) return { beside: lettersOf(row) };
    // A bar of buttons doesn't tell what these are for.
    let around = element;
    while (around.parentElement && besideControls(around).length < 30) around = around.parentElement;
    return { beside: lettersOf(around).slice(0, 300), node: element.tvkNode ??= Math.random() };
  };
  for (const [name, same] of alike) {
    if (same.length === 1) {
      Object.assign(same[0], placeOf(same[0].element));
      continue;
    }
    const holds = new Map();
    for (const { element } of same) {
      for (let each = element; each; each = each.parentElement) holds.set(each, (holds.get(each) ?? 0) + 1);
    }
    for (const one of same) {
      let around = one.element;
      while (holds.get(around.parentElement) === 1) around = around.parentElement;
      const text = textOf(around, one.element);
      const at = text.lastIndexOf(name);
      const beside = oneLine(at < 0 ? text : text.slice(0, at) + text.slice(at + name.length));
      if (beside) one.name = name + ' \\u2014 ' + cut(beside, 100);
    }
  }
  return [...found];
}`

/** Tells what was found, up to that many elements. */
export const listScript = (most = Number.MAX_SAFE_INTEGER): string =>
  `() => (${LIST})().slice(0, ${most}).map(({ element, ...listed }, ref) => ({ ref, ...listed }))`

export const ENUMERATE_JS = listScript(MAX_ELEMENTS)

/** What a script says of an element that it was to use: why nothing was done, if so. */
export interface Used {
  readonly problem?: 'gone' | 'repeated' | 'noText' | 'noChoice'
  /** The choices of a drop-down that lacks the wanted one. */
  readonly choices?: readonly string[]
  /** The type of a field that takes only certain texts, such as dates. */
  readonly kind?: string
}

/** An element as it was listed, whatever its number is by now. */
export type ListedElement = Omit<PageElement, 'ref'>

export interface PageAction {
  readonly action: 'click' | 'type'
  readonly text?: string | undefined
}

/**
 * Whether an element stands where it did. A single "Delete" has nothing in its name that tells whose it is, and may
 * belong to another mail by now. Outside of lists, a note such as "Saving" may have come or gone beside it. This also runs
 * in pages, so it uses nothing from here.
 */
export const isInPlace = (now: ListedElement, before: ListedElement): boolean => {
  const [less = '', more = ''] = [now.beside ?? '', before.beside ?? ''].sort((a, b) => a.length - b.length)
  let same = 0
  while (same < less.length && less[same] === more[same]) same++
  const isOnlyLonger = more.endsWith(less.slice(same))
  return less === more || (isOnlyLonger && now.node !== undefined && now.node === before.node)
}

/**
 * Finds an element again, and clicks it or writes into it. Pages that keep a field's value themselves, as those built
 * with React, notice only what the browser's own setter writes.
 */
export const actionScript = (listed: ListedElement, { action, text }: PageAction): string => `() => {
  const { action, text, ...listed } = ${JSON.stringify({ ...listed, action, text })};
  const isInPlace = ${isInPlace};
  const same = (${LIST})().filter(each => each.role === listed.role && each.name === listed.name && isInPlace(each, listed));
  if (same.length !== 1) return { problem: same.length === 0 ? 'gone' : 'repeated' };
  const [{ element }] = same;
  element.scrollIntoView({ block: 'center' });
  if (action === 'click') {
    element.click();
    return {};
  }
  const noText = { problem: 'noText', kind: element.type };
  element.focus();
  if (element.localName === 'select') {
    const reads = label => label.replace(/\\s+/g, ' ').trim().toLowerCase();
    const options = [...element.options].filter(option => !option.disabled);
    const option = options.find(option => reads(option.label) === reads(text));
    if (!option) return { problem: 'noChoice', choices: options.slice(0, 30).map(({ label }) => label) };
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
  return {};
}`
