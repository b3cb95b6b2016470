/*
 * Keeps settings as text under a key in `app_prefs`: an unknown key reads as null, and writing
 * again replaces the value.
 */
import { db } from './db.ts'

export function getAppPref(key: string): string | null {
  return db.get<{ value: string }>('SELECT value FROM app_prefs WHERE key = ?', [key])?.value ?? null
}

export function setAppPref(key: string, value: string): void {
  db.run(
    'INSERT INTO app_prefs (key, value) VALUES (?, ?) ON CONFLICT (key) DO UPDATE SET value = excluded.value',
    [key, value],
  )
}
