/*
 * Finds the log level of the page fetcher. The user's file is read first, then the environment,
 * whose valid level wins over the file's; with neither, the level is info. Wrong settings lead to
 * warnings on the terminal and don't stop the run.
 */
import { existsSync, readFileSync } from "node:fs";
import { homedir } from "node:os";
import path from "node:path";
import * as z from "zod";
import { LOG_LEVELS, type LogLevel, setting, type Terminal } from "../../base/index.ts";

const count = z.int().min(0).optional();
const level = z.enum(LOG_LEVELS);

/** The settings under `retry` are accepted, since people's files have them, and change nothing. */
const configSchema = z.strictObject({
  retry: z.strictObject({ maxRetries: count, baseDelay: count, maxDelay: count, timeout: count }).optional(),
  logging: z.strictObject({ level: level.optional() }).optional(),
});

/** From the environment, else from the user's file. What is wrong in either is told and passed over. */
export function readLogLevel(terminal: Terminal): LogLevel {
  const { env } = terminal;
  const warn = (message: string) => terminal.report(`[warn] ${message}`);
  const fromFile = readConfigFile(
    path.join(env.HOME || homedir(), ".config", "websearch", "config.json"),
    warn,
  );
  for (const suffix of ["MAX_RETRIES", "BASE_DELAY", "MAX_DELAY", "TIMEOUT"]) {
    const name = `WEBSEARCH_RETRY_${suffix}`;
    // Number makes NaN of "abc", which is told, as are "-1" and "1.5". An empty text becomes 0 and
    // passes.
    if (!count.safeParse(Number(setting(env, name))).success)
      warn(`Invalid number for ${name}: "${env[name]}"`);
  }
  const written = setting(env, "WEBSEARCH_LOGGING_LEVEL");
  const fromEnvironment = level.safeParse(written).data;
  if (written && !fromEnvironment) warn(`Invalid log level: "${written}"`);
  return fromEnvironment ?? fromFile ?? "info";
}

function readConfigFile(file: string, warn: (message: string) => void): LogLevel | undefined {
  if (!existsSync(file)) return undefined;
  try {
    // Data is undefined after any error, so one unknown key also drops a valid level in the same
    // file, and the caller falls back to info unless the environment names one.
    const { data, error } = configSchema.safeParse(JSON.parse(readFileSync(file, "utf8")));
    if (error) warn("Config file has unrecognized keys or invalid values -- entire file ignored");
    for (const issue of error?.issues ?? [])
      warn(`Invalid config at ${issue.path.join(".")}: ${issue.message}`);
    return data?.logging?.level;
  } catch {
    warn("Failed to parse config file");
    return undefined;
  }
}
