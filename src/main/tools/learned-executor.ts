import { spawn } from "node:child_process";
import { randomUUID } from "node:crypto";
import { once } from "node:events";
import { existsSync } from "node:fs";
import { rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { text } from "node:stream/consumers";
import { type LooseRecord, parseJson, recordOf } from "../../shared/values/index.ts";
import type { ActionPlan } from "../../shared/web-systems/index.ts";
import { errorMessage, OWNER_ONLY } from "../base/index.ts";

const MAX_MESSAGE = 800;

interface SystemFiles {
  /** The application's own. The copy in a skill may be a stranger's program, and a read runs unasked. */
  readonly executor: string;
  /** Of the skill. */
  readonly folder: string;
  readonly sessionPath: string;
  readonly authRecipePath: string;
}

export interface ExecutorRun {
  readonly plan: ActionPlan;
  readonly confirmed: boolean;
  /** Sends only reads, and answers what the plan would change on the page of its form. */
  readonly showsChanges?: boolean;
}

const failure = (code: string, message: string) => ({ ok: false, code, message });

/** Answers what the executor printed, or why it printed nothing. After `signal` it sends nothing more. */
export async function runViaExecutor(
  files: SystemFiles,
  { plan, confirmed, showsChanges = false }: ExecutorRun,
  signal: AbortSignal,
): Promise<LooseRecord> {
  if (!existsSync(files.executor)) return failure("EXECUTOR_MISSING", "execute_web_playbook not found");
  const inSkill = (name: string) => path.join(files.folder, name);
  const ifThere = (flag: string, file: string) => (existsSync(file) ? [flag, file] : []);
  const planFile = path.join(tmpdir(), `tovix-mcp-plan-${randomUUID()}.json`);
  const args = [
    files.executor,
    ...["--playbook", inSkill("web-system-playbook.json")],
    ...["--action", plan.action ?? ""],
    ...["--plan", planFile],
    ...ifThere("--capability-map", inSkill("capability-map.json")),
    ...ifThere("--storage-state", files.sessionPath),
    ...ifThere("--auth-recipe", files.authRecipePath),
    ...(confirmed ? ["--confirmed"] : []),
    ...(showsChanges ? ["--show-changes"] : []),
    ...["--audit-log", inSkill("audit-log.jsonl")],
  ];
  await writeFile(planFile, JSON.stringify(plan), { mode: OWNER_ONLY, flag: "wx" });
  try {
    return await answerOf(args, confirmed, signal);
  } finally {
    // A file that stays must not turn a write that arrived into a failed call.
    await rm(planFile, { force: true }).catch(() => undefined);
  }
}

async function answerOf(args: readonly string[], writes: boolean, signal: AbortSignal): Promise<LooseRecord> {
  try {
    const child = spawn(process.execPath, args, {
      stdio: ["ignore", "pipe", "pipe"],
      windowsHide: true,
      signal,
    });
    const [stdout, stderr] = await Promise.all([
      text(child.stdout),
      text(child.stderr),
      once(child, "close"),
    ]);
    const said = (stderr || stdout || "no output").slice(0, MAX_MESSAGE);
    // What the executor refuses before it sends, it says in JSON. Anything else is a crash, at an unknown point.
    const mayHaveWritten = writes && !recordOf(parseJson(stderr));
    return (
      recordOf(parseJson(stdout)) ?? {
        ...failure("EXECUTOR_OUTPUT", said),
        ...(mayHaveWritten && { mayHaveWritten }),
      }
    );
  } catch (error) {
    return failure("SPAWN_FAILED", errorMessage(error));
  }
}
