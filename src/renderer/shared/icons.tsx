/*
 * Draws the renderer's icons and state signs as inline SVG, from two tables that map a name to its
 * shapes. The tables' keys are also the exported types, so a name without a drawing doesn't
 * compile. Icon and StateGlyph look up an entry and wrap it in an svg element that sets stroke,
 * caps and joins for the shapes inside. Both draw in currentColor: an icon takes it from the text
 * around it, while a state sign brings its own.
 */
import type { ReactNode } from 'react'

/**
 * Shapes are drawn on a grid of 20 by 20 and inherit their stroke from Icon unless they set their
 * own, as grip does for larger dots. A segment such as h.01 is a dot: it has almost no length, and
 * the round caps make it visible. With satisfies the entries are checked while the keys stay
 * literal, which IconName needs.
 */
const drawings = {
  pulse: <path d="M1.5 10h3.2l2-5.5 3.6 11 2.6-7.5 1.2 2h4.4" />,
  layers: <path d="m10 2.5 7 3.8-7 3.8-7-3.8zM3 10l7 3.8 7-3.8M3 13.7l7 3.8 7-3.8" />,
  folder: <path d="M2.5 15.5v-11h5l2 2.5h8v8.5z" />,
  gauge: <path d="M4.2 15.5a7.5 7.5 0 1 1 11.6 0M10 11l2.8-4.3M2.6 10.5h1.7M15.7 10.5h1.7M10 3v1.7" />,
  branches: (
    <>
      <circle cx="10" cy="4" r="2" />
      <circle cx="4.5" cy="16" r="2" />
      <circle cx="15.5" cy="16" r="2" />
      <path d="M10 6v3.5M4.5 14v-1.2a3.3 3.3 0 0 1 3.3-3.3h4.4a3.3 3.3 0 0 1 3.3 3.3V14" />
    </>
  ),
  events: <path d="M7 5h10.5M7 10h10.5M7 15h7M2.8 5h.01M2.8 10h.01M2.8 15h.01" />,
  approvals: (
    <path d="M16.5 9.5v5.8a1.2 1.2 0 0 1-1.2 1.2H4.7a1.2 1.2 0 0 1-1.2-1.2V4.7a1.2 1.2 0 0 1 1.2-1.2h8.5M7 9.5l2.8 2.8L17 5" />
  ),
  cap: <path d="m10 4 8 3.8-8 3.8-8-3.8zM5.2 9.6v3.8c2.6 2.2 7 2.2 9.6 0V9.6M18 7.8v4" />,
  gear: (
    <>
      <circle cx="10" cy="10" r="2.6" />
      <path d="M8.6 4.1L8.8 2.2L11.2 2.2L11.4 4.1L13.2 4.8L14.7 3.6L16.4 5.3L15.2 6.8L15.9 8.6L17.8 8.8L17.8 11.2L15.9 11.4L15.2 13.2L16.4 14.7L14.7 16.4L13.2 15.2L11.4 15.9L11.2 17.8L8.8 17.8L8.6 15.9L6.8 15.2L5.3 16.4L3.6 14.7L4.8 13.2L4.1 11.4L2.2 11.2L2.2 8.8L4.1 8.6L4.8 6.8L3.6 5.3L5.3 3.6L6.8 4.8z" />
    </>
  ),
  plus: <path d="M10 4v12M4 10h12" />,
  cross: <path d="m5 5 10 10M15 5 5 15" />,
  check: <path d="m4 10.5 4 4 8-9" />,
  down: <path d="m5 7.5 5 5 5-5" />,
  up: <path d="m5 12.5 5-5 5 5" />,
  left: <path d="m12.5 5-5 5 5 5" />,
  right: <path d="m7.5 5 5 5-5 5" />,
  grip: <path strokeWidth="2.4" d="M7 4.5h.01M7 10h.01M7 15.5h.01M13 4.5h.01M13 10h.01M13 15.5h.01" />,
  send: <path d="M10 16.5v-13M4.5 9 10 3.5 15.5 9" />,
  stop: <path d="M6 6h8v8H6z" />,
  list: <path d="M3.5 5.5h13M3.5 10h13M3.5 14.5h8" />,
  wand: <path d="m3 17 9.5-9.5M14 2.5v3M12.5 4h3M17 9v2.4M15.8 10.2h2.4M7.5 3v2.4M6.3 4.2h2.4" />,
  bin: <path d="M3.5 5.5h13M8 5.5v-2h4v2M5 5.5l.8 11h8.4l.8-11M8.3 8.8v4.6M11.7 8.8v4.6" />,
  microphone: (
    <path d="M10 2.5A2.5 2.5 0 0 1 12.5 5v4a2.5 2.5 0 0 1-5 0V5A2.5 2.5 0 0 1 10 2.5M4.8 9a5.2 5.2 0 0 0 10.4 0M10 14.2v3.3" />
  ),
  camera: <path d="M2.5 5.5h10v9h-10zM12.5 9l5-2.5v7l-5-2.5" />,
  ear: (
    <path d="M5.5 8a4.5 4.5 0 0 1 9 0c0 3.2-3 3.8-3 6.3a2.6 2.6 0 0 1-4.7 1.5M8 8.3a2 2 0 0 1 4 0c0 1.3-1.3 1.5-1.3 2.8" />
  ),
  pencil: (
    <path d="m3.5 16.5.8-3.7L13.6 3.5a1.6 1.6 0 0 1 2.3 0l.6.6a1.6 1.6 0 0 1 0 2.3l-9.3 9.3zM12 5.2 14.8 8" />
  ),
  person: <path d="M10 3.5a3 3 0 1 1 0 6 3 3 0 0 1 0-6M4 16.5c.6-2.6 3-4 6-4s5.4 1.4 6 4" />,
  restart: <path d="M15.8 8A6.2 6.2 0 1 0 16 12M16.5 3.5V8H12" />,
  minus: <path d="M4 10h12" />,
  fit: <path d="M3.5 7V3.5H7M13 3.5h3.5V7M16.5 13v3.5H13M7 16.5H3.5V13" />,
  bolt: <path d="M11 2.5 4.5 11.5H10l-1 6 6.5-9H10z" />,
  calendar: <path d="M3.5 5h13v11.5h-13zM3.5 8.5h13M7 3v3.5M13 3v3.5" />,
  link: (
    <path d="m8.3 11.7 3.4-3.4M9.2 6l2-2a3.3 3.3 0 0 1 4.8 4.8l-2 2M10.8 14l-2 2A3.3 3.3 0 0 1 4 11.2l2-2" />
  ),
  mail: <path d="M2.5 4.5h15v11h-15zM3 5l7 6 7-6" />,
  warning: <path d="M10 3 18 16.5H2zM10 8.2v3.8M10 14.3v.01" />,
} satisfies Record<string, ReactNode>

export type IconName = keyof typeof drawings

/** An icon in the colour of the text around it. It says nothing to a screen reader: name the control. */
export function Icon({ name, size = 20 }: { name: IconName; size?: 20 | 16 | 12 }) {
  // The viewBox stays at 20 whatever the size, so strokes shrink with the drawing. At 16 a width
  // of 1.5 comes out as 1.2 pixels; at 12 it would be only 0.9, so it is raised to 2, which gives
  // 1.2 again.
  return (
    <svg
      aria-hidden="true"
      width={size}
      height={size}
      viewBox="0 0 20 20"
      fill="none"
      stroke="currentColor"
      strokeWidth={size === 12 ? 2 : 1.5}
      strokeLinecap="round"
      strokeLinejoin="round"
    >
      {drawings[name]}
    </svg>
  )
}

/**
 * These use a grid of 12 by 12, so shapes can't be moved between the two tables unscaled. The
 * outer circle of running just fits: radius 5.25 and half a stroke of 1.5 make 6. The bars of
 * waiting have butt caps, since round ones would make each longer by its width. The dashes of
 * draft repeat every 4.7 units, about six times around a circumference of 28.3, so no odd piece is
 * left where the circle closes.
 */
const glyphs = {
  running: {
    colour: 'var(--cyan)',
    drawing: (
      <>
        <circle cx="6" cy="6" r="5.25" opacity=".6" />
        <circle className="pulse" cx="6" cy="6" r="2.25" fill="currentColor" stroke="none" />
      </>
    ),
  },
  waiting: {
    colour: 'var(--amber)',
    drawing: <path d="M4 2v8M8 2v8" strokeWidth="2" strokeLinecap="butt" />,
  },
  queued: { colour: 'var(--text-dimmer)', drawing: <circle cx="6" cy="6" r="4.5" /> },
  draft: { colour: '#A855F7', drawing: <circle cx="6" cy="6" r="4.5" strokeDasharray="2.2 2.5" /> },
  done: { colour: 'var(--green)', drawing: <path d="m1.5 6.5 3 3 6-7" /> },
  failed: { colour: 'var(--crimson)', drawing: <path d="m2 2 8 8M10 2l-8 8" /> },
  cancelled: {
    colour: 'var(--text-dimmer)',
    drawing: (
      <>
        <circle cx="6" cy="6" r="4.5" />
        <path d="m2.8 9.2 6.4-6.4" />
      </>
    ),
  },
} satisfies Record<string, { colour: string; drawing: ReactNode }>

/**
 * Entries of a conversation use this type for their state as well, so a key that is renamed or
 * removed here also affects the outcomes built there.
 */
export type WorkState = keyof typeof glyphs

/** The sign of a task's or an agent's state. Its shape says it without colour; the word stands beside it. */
export function StateGlyph({ state }: { state: WorkState }) {
  // There is no fallback: a value outside WorkState, let in by a cast for instance, would throw
  // here while rendering.
  const { colour, drawing } = glyphs[state]
  // The colour is set as the CSS color, so that currentColor gives it to the strokes and to the
  // filled dot of running alike. Without flex none, a long text beside the sign in a flex row
  // could squeeze it.
  return (
    <svg
      aria-hidden="true"
      width="12"
      height="12"
      viewBox="0 0 12 12"
      fill="none"
      stroke="currentColor"
      strokeWidth="1.5"
      strokeLinecap="round"
      strokeLinejoin="round"
      style={{ color: colour, flex: 'none' }}
    >
      {drawing}
    </svg>
  )
}
