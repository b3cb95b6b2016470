/*
 * Holds the fixed choices for an agent's looks, style, tools and access levels. The defaults of a
 * new agent's icon, colour, tone and format are among them and must stay so.
 */
import type { AccessLevel, WebAccessLevel } from '../../../../contract/index.ts'

/**
 * The order counts: arrow keys treat this as rows of ten, so down from index 1 lands on 11.
 */
export const ICONS = [
  ...['🤖', '🧠', '🔬', '🎨', '📊', '⚡', '🛠️', '🎯', '🔍', '💡'],
  ...['📝', '🚀', '🌐', '🔐', '📡', '💻', '🎭', '🏗️', '⚙️', '🦾'],
]

/** The colours with their names, for screen readers. */
export const COLORS: Readonly<Record<string, string>> = {
  '#6366f1': 'Indigo',
  '#22c55e': 'Green',
  '#ef4444': 'Red',
  '#f59e0b': 'Amber',
  '#3b82f6': 'Blue',
  '#a855f7': 'Purple',
  '#14b8a6': 'Teal',
  '#ec4899': 'Pink',
  '#f97316': 'Orange',
  '#06b6d4': 'Cyan',
}

/**
 * These are stored as written; `choiceInWords` turns "bullet_points" into "bullet points" for
 * display.
 */
export const TONES = ['professional', 'technical', 'creative', 'concise', 'friendly']
export const FORMATS = ['prose', 'structured', 'markdown', 'json', 'bullet_points']
export const AI_TOOLS = ['web_search', 'code_exec', 'file_read', 'file_write', 'api_calls']

interface Level<T> {
  readonly value: T
  readonly label: string
}

export const ACCESS_LEVELS: readonly Level<AccessLevel>[] = [
  { value: 'none', label: 'none' },
  { value: 'read', label: 'read' },
  { value: 'partial', label: 'partial' },
  { value: 'full', label: 'full' },
]

/**
 * "none" is a choice but not a stored level: `permitConnection` removes the entry instead.
 */
export const WEB_ACCESS_LEVELS: readonly Level<WebAccessLevel | 'none'>[] = [
  { value: 'none', label: 'No access' },
  { value: 'read', label: 'Read' },
  { value: 'write', label: 'Read + write' },
  { value: 'admin', label: 'Admin' },
]

/** A value such as "bullet_points" as people read it. */
export const choiceInWords = (value: string) => value.replaceAll('_', ' ')
