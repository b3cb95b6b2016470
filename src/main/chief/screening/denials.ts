import { anyOf } from './phrases.ts'

const DENIAL = anyOf(
  "i['’]?m unable to",
  'i am unable to',
  'i cannot',
  "i can['’]?t",
  'i do not have',
  "i don['’]?t have",
  'unable to (?:access|interact|browse|read|open|retrieve)',
  'no ability to',
  'not able to',
)

const COVERED = anyOf(
  'web ?sites?',
  'web',
  'internet',
  'online',
  'live (?:content|data|sites?|pages?)',
  'browsers?',
  'chrome',
  'safari',
  'pages?',
  'search(?:es|ing)?',
  'brows(?:e|ing)',
  'look up',
  'real[- ]time',
  'current (?:news|information|data)',
  'apps?',
  'applications?',
  'documents?',
  'screens?',
)

const REAL_CONSTRAINT = new RegExp(
  `${
    anyOf(
      'toggle',
      'governance',
      'not running',
      "isn['’]?t running",
      'not open',
      "isn['’]?t open",
      'permission',
      'not installed',
      'credential',
      'password',
      'api key',
      'confirm',
      'confirmation',
      'approve',
      'your own hands',
      'only you',
      'constitutional',
      'banned',
      'disabled',
      'turned off',
      'switch off',
      'switched off',
      'out of credit',
      'no provider',
      'not configured',
    ).source
  }|(?<!\\w)settings?(?: ?→| >)`,
  'i',
)

/** Whether a reply refuses, for no real reason, what the system can do. */
export const falselyDeniesCapability = (text: string): boolean =>
  !REAL_CONSTRAINT.test(text) && DENIAL.test(text) && COVERED.test(text)
