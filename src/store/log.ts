/**
 * Shapes log calls and offers a console logger that drops `debug` and prefixes the rest with
 * `[store]`.
 */
export type LogLevel = 'debug' | 'info' | 'warn' | 'error'
export type Log = (level: LogLevel, message: string, detail?: unknown) => void

export const consoleLog: Log = (level, message, detail) => {
  if (level === 'debug') return
  const line = `[store] ${message}`
  if (detail === undefined) console[level](line)
  else console[level](line, detail)
}
