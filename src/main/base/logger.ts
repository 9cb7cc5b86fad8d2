import { format } from "node:util";

type Level = "DEBUG" | "INFO" | "WARN" | "ERROR";

/** Writes one line a call: `[HH:MM:SS.mmm LEVEL namespace] text`. Nothing is filtered or buffered. */
export class Logger {
  readonly namespace: string;

  constructor(namespace: string) {
    this.namespace = namespace;
  }

  debug(message: unknown, ...args: unknown[]): void {
    this.#write("DEBUG", message, args);
  }

  info(message: unknown, ...args: unknown[]): void {
    this.#write("INFO", message, args);
  }

  warn(message: unknown, ...args: unknown[]): void {
    this.#write("WARN", message, args);
  }

  error(message: unknown, ...args: unknown[]): void {
    this.#write("ERROR", message, args);
  }

  #write(level: Level, message: unknown, args: unknown[]): void {
    const time = new Date().toISOString().slice(11, 23);
    const stream = level === "WARN" || level === "ERROR" ? process.stderr : process.stdout;
    try {
      stream.write(`[${time} ${level} ${this.namespace}] ${format(message, ...args)}\n`);
    } catch {
      // A value that cannot be printed, or a log that cannot be written, must not end the work that it tells of.
    }
  }
}

const loggers = new Map<string, Logger>();

export function getLogger(namespace: string): Logger {
  let logger = loggers.get(namespace);
  if (!logger) {
    logger = new Logger(namespace);
    loggers.set(namespace, logger);
  }
  return logger;
}
