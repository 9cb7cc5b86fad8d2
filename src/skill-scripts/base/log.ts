/*
 * Makes a log that reports lines with time, level and module to the terminal.
 */
import type { Terminal } from "./terminal.ts";

/**
 * The order is the rank: with "warn" (2) as lowest, "info" (1) is dropped.
 */
export const LOG_LEVELS = ["debug", "info", "warn", "error"] as const;
export type LogLevel = (typeof LOG_LEVELS)[number];
export type Log = (level: LogLevel, message: string) => void;

export function createLog(terminal: Terminal, module: string, lowest: LogLevel = "debug"): Log {
  return (level, message) => {
    if (LOG_LEVELS.indexOf(level) < LOG_LEVELS.indexOf(lowest)) return;
    terminal.report(`[${new Date(terminal.now()).toISOString()}] [${level}:${module}] ${message}`);
  };
}
