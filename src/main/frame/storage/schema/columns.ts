import { db } from '../db.ts'

/** Adds the columns that the table lacks, and names them. */
export function addColumns(table: string, definitions: Readonly<Record<string, string>>): string[] {
  const present = columnsOf(table)
  const missing = Object.keys(definitions).filter(column => !present.includes(column))
  for (const column of missing) db.exec(`ALTER TABLE ${table} ADD COLUMN ${column} ${definitions[column]}`)
  return missing
}

/** Empty when there is no such table. */
export function columnsOf(table: string): string[] {
  return db.all<{ name: string }>('SELECT name FROM pragma_table_info(?)', [table]).map(column => column.name)
}
