import type { ColumnType, DatabaseConfig, TableSchema } from '#shared/database/messages.ts'

const baseIntegerType: ColumnType = { type: 'INTEGER', notNull: true }
const baseIntegerTypeNullable: ColumnType = { type: 'INTEGER' }
const baseRealTypeNullable: ColumnType = { type: 'REAL' }
const baseTextType: ColumnType = { type: 'TEXT', notNull: true }
const baseTextTypeNullable: ColumnType = { type: 'TEXT' }
const baseJSONTypeNullable: ColumnType = { type: 'TEXT', json: true }

/**
 * The columns with which version 1 creates the table. Don't add a column here. In a new database, it would exist before
 * its own migration, which would then fail.
 */
export const BackupSchema: TableSchema = {
  id: { ...baseTextType, primaryKey: true },
  pid: baseTextTypeNullable,
  path: baseTextType,
  name: baseTextType,
  fid: baseTextType,
  status: baseIntegerType,
  raw: baseIntegerTypeNullable,
  size: baseIntegerTypeNullable,
  progress: baseRealTypeNullable,
  initStart: baseIntegerTypeNullable,
  initFinish: baseIntegerTypeNullable,
  flashFinish: baseIntegerTypeNullable,
  createTime: baseIntegerTypeNullable,
  finishTime: baseIntegerTypeNullable,
  updateTime: baseIntegerTypeNullable,
  costTime: baseIntegerTypeNullable,
  nodeType: baseIntegerType,
  taskType: baseIntegerType,
  extraInfo: baseJSONTypeNullable,
  backupType: baseTextType,
  dirFid: baseTextTypeNullable,
  mtimeMs: baseIntegerTypeNullable,
  relativePath: baseTextTypeNullable,
  backupRecordId: baseTextTypeNullable,
  notifyStatus: baseIntegerTypeNullable,
  displayInfo: baseJSONTypeNullable,
  hashCheckpoint: baseJSONTypeNullable,
}

const ConfigSchema: TableSchema = {
  key: { ...baseTextType, unique: true },
  value0: baseTextTypeNullable,
  value1: baseTextTypeNullable,
  value2: baseTextTypeNullable,
  value3: baseTextTypeNullable,
}

export const DB_CONFIG: Readonly<Record<string, DatabaseConfig>> = {
  backup: {
    fileName: 'backup.db',
    tables: { backup_task: BackupSchema },
    pragmas: ['journal_mode = WAL', 'synchronous = NORMAL', 'mmap_size = 134217728'],
    // Users' databases already have the tables of version 1. So a new column needs a new version here, and version 1
    // must stay as it is. Add the type of the new column to `tables` above.
    migrations: [
      {
        version: 1,
        steps: [
          createTableSql('config', ConfigSchema),
          createTableSql('backup_task', BackupSchema),
          'CREATE INDEX IF NOT EXISTS idx_backup_pid on backup_task (pid, status)',
        ],
      },
    ],
  },
}

export function createTableSql(name: string, schema: TableSchema): string {
  const keyColumn = Object.keys(schema).find(column => schema[column]!.primaryKey)
  const columns = Object.entries(schema).map(([column, about]) => {
    const parts = [column, about.type]
    if (about.notNull) parts.push('NOT NULL')
    if (column === keyColumn) parts.push('PRIMARY KEY')
    if (column === keyColumn && about.type === 'INTEGER' && about.autoIncrement) parts.push('AUTOINCREMENT')
    if (about.unique) parts.push('UNIQUE')
    if (about.default !== undefined) {
      parts.push(
        `DEFAULT ${about.type === 'TEXT' ? `'${String(about.default).replaceAll("'", "''")}'` : about.default}`,
      )
    }
    return parts.join(' ')
  })
  return `CREATE TABLE IF NOT EXISTS ${name} (${columns.join(', ')})`
}
