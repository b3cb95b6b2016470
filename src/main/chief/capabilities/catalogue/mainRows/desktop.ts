/*
 * Declares three ways into other desktop applications: listing a window's controls, acting on one
 * of them by number, and handing a whole task to computer use, which works by seeing the screen.
 * The first two belong together, since the number and name from native.snapshot go into
 * native.interact as ref and expect. The third needs no snapshot; it takes a self-contained goal
 * and a declaration of consent and effect. No row has steps, so emit names what runs it. The
 * descriptions and notes tell the model which way to choose, with the narrower one preferred
 * inside a normal application.
 */
import { choice, optional, param } from '../rows/parts.ts'
import type { CapabilityDescriptor, CapabilityPlatform } from '../types.ts'
import { notes } from './notes.ts'

/**
 * Node's names for macOS and Windows. All rows below share this list, so adding a system here
 * claims that the snapshot, the interaction and computer use all work on it.
 */
const platforms: readonly CapabilityPlatform[] = ['darwin', 'win32']
/**
 * The same object serves native.snapshot and native.interact, so both name the application in the
 * same way and a reworded description reaches both. computer_use_task has its own targetApp, which
 * asks for the application as the system identifies it.
 */
const app = param('app', 'string', "the application's name or bundle id")

/**
 * The gates follow what each row can do. Listing gives only labels and needs no approval, while
 * acting proposes first. computer_use_task has the gate 'none' although it starts work, because
 * emitting it creates the card on which the user approves. In native.interact, optional and
 * mayBeEmpty are different things: leaving text out suits 'press' and 'focus', while giving ''
 * with 'setValue' clears the field. The meanings of consent, effect and expectationType stand both
 * in the parameters and in the notes, so change them in both places.
 */
export const DESKTOP_ROWS: readonly CapabilityDescriptor[] = [
  {
    id: 'native.snapshot',
    title: 'List the controls in an app',
    description:
      "Lists the buttons, fields and other controls of an application's front window, each with a number. It gives the controls' labels only, never the contents of documents, messages or fields. Inside a normal application, prefer it to computer use.",
    gate: 'none',
    read: true,
    emit: 'nativeSnapshot',
    platforms,
    params: [app],
    steps: [],
    promptNotes: notes('native.snapshot notes:', [
      'It lists controls, not content. Reading a document is computer use.',
      'Commands of the menu bar are not listed. For those, a keyboard shortcut through computer use is better.',
      'The numbers are valid only for the window as it was listed.',
    ]),
  },
  {
    id: 'native.interact',
    title: 'Press or fill a control in an app',
    description:
      "Presses a button, focuses a field or sets a field's contents in an application's front window, by the control's number. Take a native.snapshot first and pass the control's name as expect.",
    gate: 'propose',
    emit: 'nativeInteract',
    platforms,
    params: [
      app,
      param('ref', 'number', "the control's number in the latest native.snapshot"),
      choice('action', ['press', 'setValue', 'focus'], 'what to do with the control'),
      {
        ...optional(
          param(
            'text',
            'string',
            'the contents to set, empty to clear the field; needed for "setValue", which replaces the whole contents',
          ),
        ),
        mayBeEmpty: true,
      },
      // The name can be empty, since many fields have none.
      {
        ...param('expect', 'string', "the control's name exactly as the snapshot reported it, even if empty"),
        mayBeEmpty: true,
      },
    ],
    steps: [],
    promptNotes: notes('native.interact notes:', [
      'Take a snapshot immediately before acting, and pass expect.',
      'setValue replaces the whole contents of the field. To add to a text, use computer_use_task.',
      'Do the smallest thing that was asked.',
    ]),
  },
  {
    id: 'computer_use_task',
    title: 'Operate another app (computer use)',
    description:
      "Operates another desktop application on the user's screen by seeing it, for reading as well as for writing: browsing in the user's browser, reading what an application shows. It is the capability for anything inside a specific application, not task.dispatch. Emitting it is the proposal: the engine builds a computer-use task card in the chief panel, and that card is the user's approval. So emit it in the same turn instead of asking for approval in prose, and never say that a card will appear without emitting it.",
    gate: 'none',
    effect: 'starts',
    emit: 'cuTask',
    platforms,
    params: [
      param('goal', 'string', "self-contained, with the user's exact texts and file names"),
      param('targetApp', 'string', 'the running application, as the system identifies it'),
      choice(
        'consent',
        ['explicit', 'inferred'],
        '"explicit" only when the user\'s own words in the current turn name both the action and the target',
      ),
      choice(
        'effect',
        ['read-only', 'reversible', 'destructive'],
        'what the task must do: "read-only" without a single click or keystroke, "reversible" with clicks or typing, "destructive" for deleting, overwriting, sending, posting and purchases',
      ),
      optional(
        param(
          'filesystemExpectation',
          'string',
          "an absolute path that the task should produce or change, only when a concrete one follows from the user's words",
        ),
      ),
      optional(
        choice(
          'expectationType',
          ['exists', 'modified-after-start'],
          '"exists" for a new file, "modified-after-start" for an edited one',
        ),
      ),
    ],
    steps: [],
    promptNotes: notes('computer_use_task declaration rules:', [
      "Never refuse with a claim that you can't browse or use applications. Name the real blocker: the computer-use switch is off, the application isn't running, or a step needs the user's hands.",
      'For reading a public site, web.read always comes first. The visible browser is the last resort, after a failed read, and you tell the user the reason.',
      'Emit the action, do not narrate it.',
      'consent: "explicit" only when the user\'s own words in the current turn name both the action and the target, else "inferred".',
      'effect "read-only": everything can be reached without a single click or keystroke, by screenshots, scrolling and navigation keys only.',
      'effect "reversible": anything that clicks or types, also clicking a link only to read what is behind it.',
      'effect "destructive": deleting files, overwriting a different file, sending, posting, purchases.',
      'When the target or the intent is ambiguous, ask one plain question instead.',
      'The goal is self-contained: the exact texts and file names that the user gave, never invented coordinates or keystrokes.',
      'filesystemExpectation: only a concrete absolute path, never a guessed directory or a placeholder such as a path with "path/to" in it. Otherwise leave it out. expectationType: "exists" for a new file, "modified-after-start" for an edited one.',
      "Computer use needs the user's COMPUTER USE switch under Settings → Governance. You can't change it.",
      'Decline banking, financial trading, passwords and payment credentials outright.',
    ]),
  },
]
