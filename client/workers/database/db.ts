/** The thread of one database: one request at a time, in the order they come. */
import { parse } from 'node:path'
import type { DatabaseSync } from 'node:sqlite'
import { type MessagePort, parentPort, workerData } from 'node:worker_threads'
import type {
  JobMessage,
  RowsAnswer,
  RowsRequest,
  ToMaster,
  ToWorker,
  WorkerStartData,
} from '#shared/database/messages.ts'
import { ROOM, Serialized, serialize } from '#shell/messages'
import { openDatabase } from './open-database.ts'
import { BackupOrm, BaseOrm, inTransaction, RefusedRequest } from './orm.ts'
import { toRecord } from './sqlite-error.ts'

const { dbPath, dbConfig } = workerData as WorkerStartData
const port = parentPort!

// A short answer goes to the page within a message, which is text.
const SHORT_BYTES = 64 * 1024

function post(message: ToMaster, transfer: ArrayBuffer[] = []): void {
  port.postMessage(message, transfer)
}

function log(...args: unknown[]): void {
  post({ type: 'log', payload: { scope: `database:${dbConfig.fileName}`, args } })
}

function reportError(error: unknown, where: string): void {
  post({ type: 'query:error', payload: { error: toRecord(error), where } })
}

process.on('uncaughtException', error => reportError(error, 'uncaughtException'))

log('Worker start with: ', dbConfig.fileName)
try {
  serve()
} catch (error) {
  reportError(error, 'open')
  process.exitCode = 1
  port.close()
}

function serve(): void {
  const { db, ready } = openDatabase(dbPath, dbConfig, { log, error: reportError })
  const orm =
    parse(dbConfig.fileName).name === 'backup'
      ? new BackupOrm(db, dbConfig.tables)
      : new BaseOrm(db, dbConfig.tables)
  port.on('message', (message: ToWorker) => {
    switch (message.type) {
      case 'query':
        answer(() => runSql(db, message.payload))
        break
      case 'orm_query':
        answer(() => orm.call(message.payload.parameters!))
        break
      case 'connect':
        serveThread(message.payload as MessagePort, orm)
        break
      case 'shutdown':
        shutdown(db)
        break
      default:
        log('Unknown message type: ', (message as { type: unknown }).type)
    }
  })
  post({ type: 'initialize:ready', payload: ready })
}

/** Errors go back to who asked: the main process would take them for answers to requests of its own. */
function serveThread(asking: MessagePort, orm: BaseOrm): void {
  const reply = (message: RowsAnswer) => asking.postMessage(message)
  asking.on('message', ({ id, parameters }: RowsRequest) => {
    try {
      const value = orm.call(parameters)
      reply({ id, result: toResult(value instanceof Serialized ? value : serialize(value)) })
    } catch (error) {
      const { code, message } = toRecord(error) as { code?: unknown; message?: string }
      reply({ id, error: { code, message } })
    }
  })
}

function answer(run: () => unknown): void {
  const started = performance.now()
  try {
    const value = run()
    const queryTime = performance.now() - started
    const result = toResult(value instanceof Serialized ? value : serialize(value))
    post(
      { type: 'query:success', payload: { result, queryTime, startToMain: Date.now() } },
      typeof result === 'string' ? [] : [result.buffer as ArrayBuffer],
    )
  } catch (error) {
    reportError(error, 'query')
  }
}

/** Long answers change threads as bytes, without a copy. */
function toResult({ text }: Serialized): string | Uint8Array {
  if (typeof text !== 'string') return text.length < SHORT_BYTES ? new TextDecoder().decode(text) : text
  return text.length < SHORT_BYTES ? text : new TextEncoder().encode(text[0] + ROOM + text.slice(1) + ROOM)
}

function runSql(db: DatabaseSync, { sql, options }: JobMessage): unknown {
  const statement = db.prepare(sql)
  // SQLite would leave out the rest and report success.
  if (sql.slice(statement.sourceSQL.length).trim()) throw new RefusedRequest('MORE_THAN_ONE_STATEMENT')
  const run = () => {
    if (statement.columns().length === 0) return statement.run()
    if (!options.pluck) return statement.all()
    statement.setReturnArrays(true)
    return (statement.all() as unknown as unknown[][]).map(row => row[0])
  }
  return options.doInTransaction === false ? run() : inTransaction(db, run)
}

function shutdown(db: DatabaseSync): void {
  log('Begin shutdown database worker')
  try {
    db.exec('PRAGMA optimize')
  } catch (error) {
    reportError(error, 'shutdown')
  }
  try {
    db.close()
    log('Db closed successfully')
    post({ type: 'exit:ready' })
  } catch (error) {
    reportError(error, 'shutdown')
    process.exit(1)
  }
}
