import type { PageElement } from '../types.ts'

/** These scripts run in the pages of the user's browser. They get there as text. */

export const MAX_ELEMENTS = 60

const IS_SECRET = `element => element.type === 'password' ||
  /password|\\bcc-|one-time-code/.test(element.autocomplete ?? '') ||
  // Many pages don't say that this is the field for a card's number.
  /^[\\d -]{13,}$/.test(element.value ?? '')`

/**
 * Finds all that can be clicked or filled in, in the page's order. Elements that can't be seen or have no name are left
 * out. Each gets a name of its own: one that repeats is followed by what stands around, by the text of the largest
 * element that holds no other of that name, such as the line of a mail. What is still alike is counted.
 */
const LIST = `() => {
  const cut = (text, length) => [...text.slice(0, 2 * length)].slice(0, length).join('');
  const oneLine = text => (text ?? '').replace(/\\s+/g, ' ').trim();
  const isSecret = ${IS_SECRET};
  const isShown = element =>
    element.getClientRects().length > 0 && getComputedStyle(element).visibility !== 'hidden';
  const labelOf = element => [
    element.innerText,
    element.getAttribute('aria-label'),
    element.placeholder,
    element.title,
    element.labels?.[0]?.innerText,
  ].map(oneLine).find(Boolean);
  const nameOf = element => cut(
    labelOf(element) ||
    (element.localName === 'input' && !isSecret(element) && oneLine(element.value)) ||
    oneLine(element.getAttribute('name')), 80);
  const kinds = { a: 'link', button: 'button', select: 'select', textarea: 'textbox' };
  const inputs = { checkbox: 'checkbox', radio: 'checkbox', submit: 'button', button: 'button' };
  const roleOf = element => {
    const given = element.getAttribute('role');
    if (['button', 'link', 'textbox'].includes(given)) return given;
    if (element.localName === 'input') return inputs[element.type] ?? 'textbox';
    return kinds[element.localName] ?? 'other';
  };
  // Links within the page may do something else in each line.
  const leadsTo = element => {
    if (!(element instanceof HTMLAnchorElement) || element.protocol === 'javascript:') return undefined;
    return element.href.split('#')[0] === location.href.split('#')[0] ? undefined : element.href;
  };

  const found = new Set();
  const alike = new Map();
  const linked = new Set();
  const wanted = 'a[href], button, input, textarea, select, [role=button], [role=link], [role=textbox], [contenteditable]:not([contenteditable=false])';
  for (const element of document.querySelectorAll(wanted)) {
    if (element.matches(':disabled') || !isShown(element)) continue;
    const name = nameOf(element);
    if (!name) continue;
    const address = leadsTo(element);
    if (address && linked.has(name + ' ' + address)) continue;
    linked.add(name + ' ' + address);
    const one = { element, role: roleOf(element), own: name, name };
    const same = alike.get(name) ?? [];
    // A button inside of a link of the same name is one thing to people, and gets their clicks.
    const around = same.at(-1);
    if (around?.element.contains(element) && ['link', 'button'].includes(around.role)) found.delete(same.pop());
    found.add(one);
    alike.set(name, [...same, one]);
  }

  // In a list of inputs without labels, only what they hold tells the lines apart.
  const heldBy = element => element.localName === 'img' ? element.alt
    : isSecret(element) || !isShown(element) || roleOf(element) !== 'textbox' || labelOf(element) ? '' : element.value;
  const textOf = (around, element) => {
    const holders = [...around.querySelectorAll('img, input, textarea')].filter(each => each !== element);
    return oneLine([around.innerText, ...holders.map(heldBy)].join(' '));
  };
  for (const [name, same] of alike) {
    if (same.length === 1) continue;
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
  const times = new Map();
  const legible = ({ role, name }) =>
    role + name.normalize().replace(/[\\s\\p{Default_Ignorable_Code_Point}]+/gu, '');
  for (const one of found) times.set(legible(one), [...(times.get(legible(one)) ?? []), one]);
  for (const same of times.values()) {
    if (same.length > 1) same.forEach((one, index) => one.name += ' (' + (index + 1) + ' of ' + same.length + ')');
  }
  return [...found];
}`

/**
 * What the page remembers between these scripts, as long as it isn't loaded anew: what has had which name, and when the
 * user has last clicked or pressed a key there. "words" stood there when they first did so after Kaelo's last act, and
 * at "leftAt" they had opened something else before it, which reads "opened".
 */
const MEMORY = `
  const memory = globalThis.tvkMemory ??= {
    named: new Map(),
    usedAt: 0,
    actedAt: 0,
    leftAt: 0,
    touchedAt: 0,
    note: ({ isTrusted, key, type }) => {
      // Who changes to another application presses these first.
      if (!isTrusted || /^(Meta|Control|Alt|Shift)$/.test(key)) return;
      memory.touchedAt = Date.now();
      if (type === 'wheel') return;
      if (memory.usedAt <= memory.actedAt) memory.words = wordsNow();
      memory.usedAt = Date.now();
    },
  };
  const keyOf = ({ role, name }) => role + ' ' + name;
  /** The letters that can be read, as one number. What is being written isn't among them. */
  const wordsNow = () => {
    const sum = element => (element?.innerText.match(/\\p{L}/gu) ?? [])
      .reduce((total, letter) => total + letter.codePointAt(0) ** 2, 0);
    const fields = '[contenteditable]:not([contenteditable=false])';
    return [...document.querySelectorAll(fields)]
      .filter(field => !field.parentElement?.closest(fields))
      .reduce((total, field) => total - sum(field), sum(document.body));
  };
  const remember = found => {
    const all = { capture: true, passive: true };
    for (const type of ['mousedown', 'keydown', 'wheel']) addEventListener(type, memory.note, all);
    for (const one of found) memory.named.set(keyOf(one), { ...one, element: new WeakRef(one.element) });
    const [at, words] = [Date.now(), wordsNow()];
    return found.map(({ role, name }, ref) => ({ ref, role, name, at, words }));
  };
  /** Whether the user has opened something else there since this was listed. What Kaelo has changed doesn't count. */
  const hasGoneOn = ({ at, words }) => {
    const [since, before] = memory.actedAt > at ? [memory.actedAt, memory.words] : [at, words];
    const hadGoneOn = memory.leftAt > at && memory.opened !== words;
    return hadGoneOn || (memory.usedAt > since && wordsNow() !== before);
  };
  /**
   * What bears a name, or did so when it was listed, if only figures have changed beside it. Lists may show another line
   * in the same element: its name was that of another one before.
   */
  const findSame = (found, listed) => {
    const withoutFigures = name => name.replace(/[\\p{N}\\p{P}\\s]+/gu, '');
    // Who scrolls a list, or turns its page, may change nothing but figures.
    const isUntouched = memory.touchedAt <= listed.at;
    const now = found.find(each => keyOf(each) === keyOf(listed));
    const before = memory.named.get(keyOf(listed));
    const kept = before && found.find(({ element, role, own, name }) =>
      element === before.element.deref() && role === before.role && own === before.own &&
      (before.name === own || (isUntouched && withoutFigures(name) === withoutFigures(before.name))));
    if (!kept || kept === now) return now;
    const other = memory.named.get(keyOf(kept));
    return now || (other && other.element.deref() !== kept.element) ? undefined : kept;
  };`

/** Tells what was found, up to that many elements. */
export const listScript = (most: number): string => `() => {${MEMORY}
  return remember((${LIST})().slice(0, ${most}));
}`

export const ENUMERATE_JS = listScript(MAX_ELEMENTS)

export interface Found {
  readonly elements: readonly PageElement[]
  /** Where the element that was looked for stands among them, or -1. */
  readonly index: number
  readonly problem?: 'goneOn'
}

/** Lists all there is, and finds an element again that was listed before. */
export const findScript = (listed: PageElement | undefined): string => `() => {${MEMORY}
  const listed = ${JSON.stringify(listed ?? null)};
  if (listed && hasGoneOn(listed)) return { elements: [], index: -1, problem: 'goneOn' };
  const found = (${LIST})();
  const index = listed ? found.indexOf(findSame(found, listed)) : -1;
  return { elements: remember(found), index };
}`

/** What a script says of an element that it was to use: why nothing was done, if so. */
export interface Used {
  readonly problem?: 'gone' | 'goneOn' | 'noText' | 'noChoice'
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
 * Finds an element again, and clicks it or writes into it. Pages that keep a field's value themselves, as those built
 * with React, notice only what the browser's own setter writes.
 */
export const actionScript = (listed: ListedElement, { action, text }: PageAction): string => `() => {${MEMORY}
  const { action, text, ...listed } = ${JSON.stringify({ ...listed, action, text })};
  // Some pages load anew with each click, under the same address.
  const isAnother = performance.timeOrigin > listed.at &&
    performance.getEntriesByType('navigation')[0]?.type === 'navigate' && wordsNow() !== listed.words;
  if (isAnother || hasGoneOn(listed)) return { problem: 'goneOn' };
  const same = findSame((${LIST})(), listed);
  if (!same) return { problem: 'gone' };
  const { element } = same;
  const opened = wordsNow();
  const hasOpened = memory.usedAt > memory.actedAt && opened !== memory.words;
  if (hasOpened) Object.assign(memory, { leftAt: memory.usedAt, opened });
  memory.actedAt = Date.now();
  element.scrollIntoView({ block: 'center' });
  if (action === 'click') {
    // Many menus open as soon as the button goes down, and don't notice a click alone. Pages tell a mouse from a keyboard by the
    // details, and what is outside of a dialog by the place: without them, they would do it twice, or close.
    const { x, y, width, height } = element.getBoundingClientRect();
    const place = { clientX: x + width / 2, clientY: y + height / 2 };
    const all = { bubbles: true, cancelable: true, composed: true, view: window, ...place };
    const pointer = { ...all, pointerId: 1, pointerType: 'mouse', isPrimary: true };
    const once = { ...all, detail: 1 };
    const isHeard = element.dispatchEvent(new PointerEvent('pointerdown', { ...pointer, buttons: 1 }));
    if (isHeard) element.dispatchEvent(new MouseEvent('mousedown', { ...once, buttons: 1 }));
    element.dispatchEvent(new PointerEvent('pointerup', pointer));
    if (isHeard) element.dispatchEvent(new MouseEvent('mouseup', once));
    element.dispatchEvent(new MouseEvent('click', once));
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
  const typed = element.selectedOptions?.[0].label ?? text;
  memory.typed = { element: new WeakRef(element), text: typed };
  for (const name of ['input', 'change']) element.dispatchEvent(new Event(name, { bubbles: true }));
  return {};
}`

/**
 * Tells what stands in the field that was last typed into, if it reads otherwise. Pages cut what they don't take, or put
 * their own text back, and many do so only once the script has ended that has typed it. Secrets are told as dots.
 */
export const READ_BACK_JS = `() => {
  const { element: field, text } = globalThis.tvkMemory?.typed ?? {};
  const element = field?.deref();
  if (!element?.isConnected) return {};
  const isSecret = ${IS_SECRET};
  const chosen = element.selectedOptions;
  const holds = chosen ? chosen[0]?.label ?? ''
    : element.isContentEditable ? element.innerText : element.value;
  const words = text => text.replace(/\\p{Default_Ignorable_Code_Point}/gu, '').replace(/\\s+/g, ' ').trim();
  if (words(holds) === words(text)) return {};
  if (isSecret(element)) return { holds: holds.replace(/\\S/g, '\\u2022') };
  const rest = holds.length - 2000;
  return { holds: rest > 0 ? holds.slice(0, 2000) + '\\u2026 (and ' + rest + ' more characters)' : holds };
}`
