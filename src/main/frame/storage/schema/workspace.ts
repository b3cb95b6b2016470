/*
 * Creates the tables for workspaces, their settings, users and app preferences, and carries an
 * older unlock setting over to its new column. It runs first among the table steps.
 */
import { db } from '../db.ts'
import { addColumns } from './columns.ts'

export function prepareWorkspaceTables(): void {
  db.exec(`
    CREATE TABLE IF NOT EXISTS workspaces (
      id TEXT PRIMARY KEY,
      name TEXT NOT NULL,
      path TEXT NOT NULL,
      created_at TEXT NOT NULL,
      updated_at TEXT NOT NULL
    );
    CREATE TABLE IF NOT EXISTS workspace_config (
      workspace_id TEXT PRIMARY KEY,
      workspace_name TEXT NOT NULL,
      workspace_path TEXT NOT NULL,
      theme TEXT NOT NULL DEFAULT 'dark',
      default_provider_id TEXT,
      default_model TEXT,
      created_at TEXT NOT NULL,
      updated_at TEXT NOT NULL
    );
    CREATE TABLE IF NOT EXISTS users (
      id TEXT PRIMARY KEY,
      username TEXT NOT NULL UNIQUE,
      display_name TEXT NOT NULL,
      password_hash TEXT NOT NULL,
      salt TEXT NOT NULL,
      created_at TEXT NOT NULL,
      last_login_at TEXT
    );
    CREATE TABLE IF NOT EXISTS app_prefs (
      key TEXT PRIMARY KEY,
      value TEXT NOT NULL
    );
  `)

  // The old column is added as well, even to a new database, so that the UPDATE below can always
  // read it.
  const added = addColumns('users', {
    touchid_enabled: 'INTEGER NOT NULL DEFAULT 0',
    biometric_unlock_enabled: 'INTEGER NOT NULL DEFAULT 0',
  })
  // The copy happens only in the run that adds the column. On every start it would undo the choice
  // of a user who has since turned the unlock off.
  if (added.includes('biometric_unlock_enabled')) {
    db.run('UPDATE users SET biometric_unlock_enabled = 1 WHERE touchid_enabled = 1')
  }
}
