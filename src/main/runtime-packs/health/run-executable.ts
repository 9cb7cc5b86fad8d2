/*
 * Runs one program with a reduced environment and a time limit, and turns every outcome into a
 * `HealthCheck`. A missing file is reported before any start, and a failed start or run becomes an
 * error text.
 */
import { type ExecFileException, execFile } from "node:child_process";
import { existsSync } from "node:fs";
import path from "node:path";
import type { HealthCheck } from "../../../shared/channels/index.ts";
import { isWindows } from "../folders.ts";

/** On Windows a virus scanner reads a new program through before its first start. */
export const CHECK_TIMEOUT_MS = isWindows ? 60_000 : 20_000;
const MAX_OUTPUT_BYTES = 1024 * 1024;
const MAX_COMPLAINT_CHARS = 1500;
/**
 * Only these variables reach the program, in any case of letters because Windows may write `Path`.
 * `TMP` and `LOCALAPPDATA` pass, whereas `PYTHONHOME` does not, so it cannot disturb a check.
 */
const INHERITED =
  /^(?:path|pathext|home|userprofile|tmpdir|te?mp|lang|systemroot|comspec|(?:local)?appdata)$/i;

export interface RunOptions {
  readonly env?: Readonly<Record<string, string>>;
  readonly timeoutMs?: number;
}

export const missing = (id: string, error: string, place = ""): HealthCheck => ({
  id,
  ok: false,
  status: "missing",
  error,
  path: place,
});

/** Never rejects. `output` is the first line that the program printed. */
export async function runExecutable(
  id: string,
  executable: string,
  args: readonly string[],
  { env, timeoutMs = CHECK_TIMEOUT_MS }: RunOptions = {},
): Promise<HealthCheck> {
  if (!existsSync(executable)) return missing(id, "EXECUTABLE_MISSING", executable);
  const inherited = Object.entries(process.env).filter(([name]) => INHERITED.test(name));
  // Node.js cannot start a batch file without a shell, and the shell needs the quotes below when
  // the path has spaces.
  const isBatchFile = isWindows && /\.(?:cmd|bat)$/i.test(executable);
  const options = {
    env: { ...Object.fromEntries(inherited), ...env },
    cwd: path.dirname(executable),
    timeout: timeoutMs,
    killSignal: "SIGKILL",
    maxBuffer: MAX_OUTPUT_BYTES,
    shell: isBatchFile,
    windowsHide: true,
  } as const;
  const failed = (error: string): HealthCheck => ({
    id,
    ok: false,
    status: "failed",
    error,
    path: executable,
  });
  // `execFile` can also throw at once, for instance on an invalid argument; inside the promise
  // that becomes a rejection, which `catch` turns into a failed check.
  return await new Promise<HealthCheck>((resolve) => {
    execFile(isBatchFile ? `"${executable}"` : executable, args, options, (failure, printed, complaint) => {
      // Standard output comes first, so the error stream supplies the line only when nothing else
      // was printed.
      const [output = ""] = `${printed}${complaint}`.trim().split(/\r?\n/);
      if (failure) resolve(failed(describeExecError(failure, complaint.trim())));
      else resolve({ id, ok: true, status: "ok", path: executable, output });
    });
  }).catch((error: Error) => failed(error.message));
}

function describeExecError({ killed, code, message }: ExecFileException, complaint: string): string {
  // A string code names an error of Node.js or the system, not an exit code, so it is not taken
  // for a timeout.
  if (killed && typeof code !== "string") return "TIMED_OUT";
  // The end is kept because a Python traceback names the error last: of 2000 characters the first
  // 500 go.
  if (complaint.length > MAX_COMPLAINT_CHARS) return `…${complaint.slice(-MAX_COMPLAINT_CHARS)}`;
  return complaint || message.trim() || "FAILED";
}
