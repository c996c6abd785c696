export type LogLevel = 'trace' | 'debug' | 'info' | 'warn' | 'error' | 'fatal';
const levels: readonly LogLevel[] = ['trace', 'debug', 'info', 'warn', 'error', 'fatal'];

export type Logger = Readonly<Record<LogLevel, (...message: unknown[]) => void>>;

const outputs: Record<LogLevel, 'debug' | 'info' | 'warn' | 'error'> = {
  trace: 'debug',
  debug: 'debug',
  info: 'info',
  warn: 'warn',
  error: 'error',
  fatal: 'error',
};

/** "?debug" in the page's address opens every level; otherwise warnings and errors are written. */
export const thresholdFor = (query: string): LogLevel => (query.includes('?debug') ? 'trace' : 'warn');

const threshold = thresholdFor(globalThis.location?.search ?? '');

/** Names are texts, never class names read at run time: the build shortens those. */
export function getLogger(name: string, from: LogLevel = threshold): Logger {
  const logger: Partial<Record<LogLevel, Logger[LogLevel]>> = {};
  for (const level of levels) {
    const isOpen = levels.indexOf(level) >= levels.indexOf(from);
    logger[level] = (...message) => {
      if (isOpen) console[outputs[level]](`[${level.toUpperCase()}] ${name}:`, ...message);
    };
  }
  return logger as Logger;
}

/** For promises that nobody awaits: a failure is logged instead of reaching the page as unhandled. */
export function logFailure(logger: Logger, what: string): (error: unknown) => void {
  return (error) => logger.error(`${what} failed`, error);
}
