/*
 * Checks the engine's executable in two steps: whether its file exists, and whether it starts and
 * exits with code 0 in time. Failures to start become findings too, so a caller need not catch
 * them.
 */
import { spawn } from "node:child_process";
import { existsSync } from "node:fs";
import { errorCode, errorMessage } from "../../base/index.ts";
import type { Finding } from "../finding.ts";

const BOOT_TIMEOUT_MS = 10_000;

export function engineFileFinding(enginePath: string | null): Finding {
  if (!enginePath) return { code: "DIAG_ENGINE_MISSING" };
  if (!existsSync(enginePath)) return { code: "DIAG_ENGINE_FILE_GONE", params: { path: enginePath } };
  return { code: "DIAG_ENGINE_PRESENT" };
}

/** Asks the executable for its version: one that is there may still be blocked or damaged. */
export async function engineBootFinding(
  enginePath: string | null,
  timeoutMs = BOOT_TIMEOUT_MS,
): Promise<Finding> {
  if (!enginePath || !existsSync(enginePath)) return { code: "DIAG_BOOT_NO_FILE" };
  const notStarted = (error: unknown): Finding => ({
    code: "DIAG_BOOT_NOT_STARTED",
    params: { reason: errorCode(error) || errorMessage(error) },
  });
  return new Promise<Finding>((resolve) => {
    const child = spawn(enginePath, ["--version"], { stdio: "ignore", windowsHide: true });
    // Killing the child also brings an exit event later, but the promise is already resolved, so
    // the timeout finding stands.
    const timer = setTimeout(() => {
      child.kill("SIGKILL");
      resolve({ code: "DIAG_BOOT_TIMEOUT", params: { ms: timeoutMs } });
    }, timeoutMs);
    const settle = (finding: Finding) => {
      clearTimeout(timer);
      resolve(finding);
    };
    // Some failed starts arrive as this event. If `spawn` throws instead, the promise rejects and
    // `catch` gives the same finding.
    child.on("error", (error) => settle(notStarted(error)));
    child.on("exit", (exitCode) =>
      settle(
        exitCode === 0
          ? { code: "DIAG_BOOT_PASSED" }
          : { code: "DIAG_BOOT_EXITED", params: { exitCode: String(exitCode) } },
      ),
    );
  }).catch(notStarted);
}
