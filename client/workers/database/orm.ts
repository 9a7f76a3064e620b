import type { DatabaseSync, SQLInputValue } from 'node:sqlite'
import type { OrmRequest, TableSchema } from '#shared/database/messages.ts'
import { type Serialized, serialize } from '#shell/messages'
import { writeJsonRows } from './json-rows.ts'

type Condition = Readonly<Record<string, SQLInputValue>>

const FINISHED = 6

/** The request is invalid, for example because its table doesn't exist. Reported like an error of SQLite. */
export class RefusedRequest extends Error {
  override name = 'SqliteError'
  readonly code: string
  constructor(code: string, message = code) {
    super(message)
    this.code = code
  }
}

/**
 * Carries out requests to the tables, such as "findAll". The SQL text contains only table and column names from the
 * schema. Values are always passed as parameters.
 */
export class BaseOrm {
  protected readonly db: DatabaseSync
  private readonly tables: Readonly<Record<string, TableSchema>>
  protected readonly methods = new Map<string, (table: string, data: any) => unknown>([
    ['findOne', (table, data) => this.findOne(table, data.id)],
    ['findAll', (table, data) => this.findAll(table, data?.condition, data?.columns)],
    ['add', (table, data) => this.add(table, data.entries, data.columns)],
    ['put', (table, data) => this.put(table, data.entries, data.columns)],
    ['deleteById', (table, data) => this.deleteById(table, data.entries)],
    ['deleteByCondition', (table, data) => this.deleteByCondition(table, data?.condition)],
  ])

  constructor(db: DatabaseSync, tables: Readonly<Record<string, TableSchema>>) {
    this.db = db
    this.tables = tables
  }

  call({ method, tableName, data }: OrmRequest): unknown {
    const run = this.methods.get(method)
    if (!run) throw new RefusedRequest(`UNKNOWN_METHOD_${method}`)
    if (!Object.hasOwn(this.tables, tableName)) throw new RefusedRequest(`UNKNOWN_TABLE_${tableName}`)
    return run(tableName, data)
  }

  private findOne(table: string, id: string): unknown {
    return this.db.prepare(`SELECT * FROM ${table} WHERE id = ?`).get(id)
  }

  private findAll(table: string, condition: Condition = {}, columns: readonly string[] = []): Serialized {
    return this.select(table, this.where(table, condition), columns)
  }

  /** SQLite writes the values as JSON. Creating objects from the rows first would take three times as long. */
  protected select(
    table: string,
    where: Where,
    wanted: readonly string[] = [],
    packed: Readonly<Record<string, string>> = {},
  ): Serialized {
    const columns = [...this.columns(table, wanted), ...Object.keys(packed)]
    const values = columns.map(column => packed[column] ?? column)
    const from = `FROM ${table} ${where.sql}`
    const statement = this.db.prepare(`SELECT json_array(${values.join(', ')}) ${from}`)
    statement.setReturnArrays(true)
    try {
      const rows = statement.iterate(...where.values) as unknown as IterableIterator<[json: string]>
      return writeJsonRows(columns, rows)
    } catch {
      // JSON can't express bytes. If a cell contains bytes, the rows are read again without JSON. Any other error
      // occurs again in the second attempt, and reaches the caller.
      const named = values.map((value, at) => `${value} AS ${columns[at]}`)
      return serialize(this.db.prepare(`SELECT ${named.join(', ')} ${from}`).all(...where.values))
    }
  }

  private add(table: string, entries: readonly Row[], wanted?: readonly string[]): void {
    const columns = this.columns(table, wanted)
    const insert = this.db.prepare(insertSql(table, columns))
    inTransaction(this.db, () => {
      for (const entry of entries) insert.run(...valuesOf(entry, columns))
    })
  }

  private put(table: string, entries: readonly Row[], wanted?: readonly string[]): void {
    const schema = this.tables[table]!
    const columns = this.columns(table, wanted)
    const others = columns.filter(column => column !== 'id')
    const complete = Object.keys(schema).every(column => !schema[column]!.notNull || columns.includes(column))
    const updates = others.map(column => `${column} = excluded.${column}`).join(', ')
    const upsert = this.db.prepare(
      `${insertSql(table, columns)} ON CONFLICT (id) DO ${updates ? `UPDATE SET ${updates}` : 'NOTHING'}`,
    )
    // `upsert` needs values for all required columns, even if the row already exists. If some of these values are
    // missing, `update` changes the existing row instead.
    const update =
      !complete && others.length > 0
        ? this.db.prepare(
            `UPDATE ${table} SET ${others.map(column => `${column} = ?`).join(', ')} WHERE id = ?`,
          )
        : null
    inTransaction(this.db, () => {
      for (const entry of entries) {
        if (update?.run(...valuesOf(entry, others), entry['id'] ?? null).changes) continue
        upsert.run(...valuesOf(entry, columns))
      }
    })
  }

  private deleteById(table: string, entries: readonly Row[]): number {
    const remove = this.db.prepare(`DELETE FROM ${table} WHERE id = ?`)
    return inTransaction(this.db, () =>
      entries.reduce((changes, entry) => changes + Number(remove.run(entry['id'] ?? null).changes), 0),
    )
  }

  private deleteByCondition(table: string, condition: Condition = {}): number {
    const where = this.where(table, condition)
    if (!where.sql)
      throw new RefusedRequest('EMPTY_CONDITION', 'Without a condition every row would be deleted')
    return Number(this.db.prepare(`DELETE FROM ${table} ${where.sql}`).run(...where.values).changes)
  }

  /**
   * Returns the wanted columns that the table has. If none of them exists, or none is named, all columns are returned.
   */
  private columns(table: string, wanted: readonly string[] = []): string[] {
    const schema = this.tables[table]!
    const known = wanted.filter(column => Object.hasOwn(schema, column))
    return known.length > 0 ? [...new Set(known)] : Object.keys(schema)
  }

  /** Throws if `condition` names a column that the table lacks. Ignoring the column would match too many rows. */
  protected where(table: string, condition: Condition, ...rules: string[]): Where {
    const values: SQLInputValue[] = []
    const terms = [...rules]
    for (const [column, value] of Object.entries(condition)) {
      if (!Object.hasOwn(this.tables[table]!, column)) throw new RefusedRequest(`UNKNOWN_COLUMN_${column}`)
      if (value === undefined) throw new RefusedRequest(`NO_VALUE_FOR_${column}`)
      terms.push(value === null ? `${column} IS NULL` : `${column} = ?`)
      if (value !== null) values.push(value)
    }
    return { sql: terms.length > 0 ? `WHERE ${terms.join(' AND ')}` : '', values }
  }
}

/**
 * Reads only two members of `extraInfo`, by which finished files are compared. The whole text would take four times the
 * memory.
 */
const STATE = {
  ctimeMs: "iif(json_valid(extraInfo), extraInfo ->> 'ctimeMs', NULL)",
  ino: "iif(json_valid(extraInfo), extraInfo ->> 'ino', NULL)",
}

export class BackupOrm extends BaseOrm {
  constructor(db: DatabaseSync, tables: Readonly<Record<string, TableSchema>>) {
    super(db, tables)
    this.methods.set('getUnFinishedTasks', (table, data) =>
      this.select(table, this.where(table, data?.condition ?? {}, `status <> ${FINISHED}`)),
    )
    this.methods.set('getFinishedTasks', (table, data) =>
      this.select(
        table,
        this.where(table, data?.condition ?? {}, `status = ${FINISHED}`),
        data?.columns,
        STATE,
      ),
    )
    this.methods.set('getDirTaskOrderByChildrenASC', table =>
      this.db
        .prepare(
          `SELECT * FROM ${table} AS dir WHERE pid = ''
           ORDER BY (SELECT count(*) FROM ${table} AS child WHERE child.pid = dir.id)`,
        )
        .all(),
    )
  }
}

/** Runs `run` in a transaction: all its changes are kept, or none. Joins a transaction that is already open. */
export function inTransaction<T>(db: DatabaseSync, run: () => T): T {
  if (db.isTransaction) return run()
  db.exec('BEGIN')
  try {
    const result = run()
    db.exec('COMMIT')
    return result
  } catch (error) {
    // A full disk has ended the transaction already, so nothing is left to roll back.
    if (db.isTransaction) db.exec('ROLLBACK')
    throw error
  }
}

type Row = Readonly<Record<string, SQLInputValue>>

interface Where {
  readonly sql: string
  readonly values: readonly SQLInputValue[]
}

function insertSql(table: string, columns: readonly string[]): string {
  return `INSERT INTO ${table} (${columns.join(', ')}) VALUES (${columns.map(() => '?').join(', ')})`
}

function valuesOf(entry: Row, columns: readonly string[]): SQLInputValue[] {
  return columns.map(column => entry[column] ?? null)
}
