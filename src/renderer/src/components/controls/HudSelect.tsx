/*
 * Draws a drop-down whose button keeps the focus while the list is open. The choice belongs to the
 * caller: `value` decides which option is marked, and a click, a key or a driver merely passes a
 * new value to `onChange`. The component itself holds whether the list is open, which way it opens
 * and which option is highlighted. `show` sets all three, so the highlight starts from the current
 * choice.
 */
import { type KeyboardEvent, useEffect, useId, useLayoutEffect, useRef, useState } from 'react'
import {
  asDriver,
  Icon,
  inputAsText,
  isStrayClick,
  logFailure,
  requireAccepted,
  useControl,
} from '../../../shared/index.ts'
import styles from './HudSelect.module.css'
import { seekByLetter } from './seek.ts'

const OPTION_HEIGHT = 34
const LIST_HEIGHT = 240

interface HudSelectProps {
  value: string
  options: readonly { readonly value: string; readonly label: string }[]
  onChange: (value: string) => unknown
  width?: number | string
  /** Shown while no option has the value. */
  placeholder?: string
  /** The name that a screen reader says. */
  label?: string
  /** Without an id the drop-down is not in the control registry. */
  regId?: string
  surface?: string
}

export function HudSelect({
  value,
  options,
  onChange,
  width = 'auto',
  placeholder,
  label,
  regId,
  surface = 'unknown',
}: HudSelectProps) {
  const box = useRef<HTMLDivElement>(null)
  const id = useId()
  const [open, setOpen] = useState(false)
  const [upward, setUpward] = useState(false)
  // Index of the highlighted option, or -1 for none. The keys move it without changing the choice.
  const [active, setActive] = useState(-1)
  const chosen = options.findIndex(option => option.value === value)

  useControl(
    { id: regId, surface, kind: 'select' },
    {
      getEl: () => box.current,
      // Bypasses the list. A refusal that `onChange` returns becomes a rejection for the driver.
      invoke: async input => requireAccepted(asDriver(() => onChange(inputAsText(input)))),
      readState: () => ({ value, label: options[chosen]?.label ?? null }),
    },
  )

  // A press on the button counts as inside: closing on it here would let the click that follows
  // open the list again.
  useEffect(() => {
    if (!open) return
    const closeOutside = (event: MouseEvent) => {
      if (!box.current?.contains(event.target as Node)) setOpen(false)
    }
    document.addEventListener('mousedown', closeOutside)
    return () => document.removeEventListener('mousedown', closeOutside)
  }, [open])

  useLayoutEffect(() => {
    if (open) document.getElementById(`${id}-${active}`)?.scrollIntoView?.({ block: 'nearest' })
  }, [open, active, id])

  function show() {
    const below = window.innerHeight - (box.current?.getBoundingClientRect().bottom ?? 0)
    // Opens upward when the room below is less than the list's estimated height plus 8 px: three
    // options need 3 × 34 + 8 = 110, and from eight options on the cap makes it 248.
    setUpward(below < Math.min(OPTION_HEIGHT * options.length, LIST_HEIGHT) + 8)
    setActive(chosen)
    setOpen(true)
  }

  // An index without an option, such as -1 when nothing is highlighted, closes the list and
  // reports no choice.
  function choose(index: number) {
    const option = options[index]
    if (option) logFailure(regId, onChange(option.value))
    setOpen(false)
  }

  // Gives back the step to take rather than taking it, so that `press` can claim the event first.
  // Undefined means that the key isn't part of a search; a search without a match still claims the
  // key but leaves the highlight where it is.
  function byLetter(event: KeyboardEvent) {
    const labels = options.map(option => option.label)
    const next = seekByLetter(event, labels, open ? active : chosen)
    if (next === undefined) return undefined
    return () => {
      // `show` highlights the current choice, so it has to run before the match is set.
      if (!open) show()
      if (next >= 0) setActive(next)
    }
  }

  function press(event: KeyboardEvent) {
    const last = options.length - 1
    const keys: Record<string, () => void> = open
      ? {
          ArrowDown: () => setActive(Math.min(active + 1, last)),
          // With nothing highlighted, up enters at the end; down gets from -1 to 0 by its own sum.
          ArrowUp: () => setActive(active < 0 ? last : Math.max(active - 1, 0)),
          Home: () => setActive(0),
          End: () => setActive(last),
          Enter: () => choose(active),
          ' ': () => choose(active),
          Escape: () => setOpen(false),
        }
      : { ArrowDown: show, ArrowUp: show }
    // Letters go first, so that a blank inside a typed name extends the search instead of
    // choosing. Enter on a closed list is in neither, which leaves it to the button's own click to
    // open the list.
    const act = byLetter(event) ?? keys[event.key]
    if (act) {
      // An open list takes its keys for itself: Escape must not also close the dialog around it.
      event.preventDefault()
      event.stopPropagation()
      act()
    } else if (event.key === 'Tab') setOpen(false)
  }

  return (
    <div ref={box} className={styles.box} style={{ width }}>
      <button
        type="button"
        role="combobox"
        aria-label={label}
        aria-haspopup="listbox"
        aria-expanded={open}
        aria-controls={open ? id : undefined}
        aria-activedescendant={open && active >= 0 ? `${id}-${active}` : undefined}
        className={open ? `${styles.button} ${styles.open}` : styles.button}
        onClick={event => isStrayClick(id, event) || (open ? setOpen(false) : show())}
        onKeyDown={press}
      >
        <span className={`cut ${chosen < 0 ? styles.placeholder : ''}`} dir="auto">
          {options[chosen]?.label ?? placeholder ?? '—'}
        </span>
        <span className={styles.arrow}>
          <Icon name="down" size={12} />
        </span>
      </button>
      {open && (
        <div
          id={id}
          role="listbox"
          aria-label={label}
          tabIndex={-1}
          className={upward ? `${styles.list} ${styles.upward}` : styles.list}
          // The button keeps the focus, and with it the keys.
          onMouseDown={event => event.preventDefault()}
        >
          {options.map((option, index) => (
            // biome-ignore lint/a11y/useKeyWithClickEvents: the button takes the keys for all options
            <div
              key={option.value}
              id={`${id}-${index}`}
              role="option"
              tabIndex={-1}
              aria-selected={index === chosen}
              className={index === active ? `${styles.option} ${styles.active}` : styles.option}
              onClick={() => choose(index)}
            >
              <span className={styles.marker} aria-hidden="true">
                {index === chosen && '▸'}
              </span>
              {option.label}
            </div>
          ))}
        </div>
      )}
    </div>
  )
}
