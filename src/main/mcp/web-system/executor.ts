/*
 * Runs a skill's playbook script in a child process and turns its output into a record. The plan
 * travels through a temporary file, which exists for as long as the child runs. A missing script,
 * a child that cannot be started and output that is no record become failure records with a code;
 * an error in writing the plan file is thrown.
 */
import { spawn } from "node:child_process";
import { randomUUID } from "node:crypto";
import { once } from "node:events";
import { existsSync } from "node:fs";
import { rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { text } from "node:stream/consumers";
import { type LooseRecord, parseJson, recordOf } from "../../../shared/values/index.ts";
import type { ActionPlan } from "../../../shared/web-systems/index.ts";
import { errorMessage, OWNER_ONLY } from "../../base/index.ts";

const MAX_MESSAGE = 800;

interface SystemFiles {
  /** Of the skill. */
  readonly folder: string;
  /**
   * Like the recipe below, it is passed on if the file exists; otherwise its flag is left out.
   */
  readonly sessionPath: string;
  readonly authRecipePath: string;
}

export interface ExecutorRun {
  readonly plan: ActionPlan;
  readonly confirmed: boolean;
}

const failure = (code: string, message: string) => ({ ok: false, code, message });

/** Runs the skill's own copy of the executor, and answers what that printed or why it printed nothing. */
export async function runViaExecutor(
  files: SystemFiles,
  { plan, confirmed }: ExecutorRun,
): Promise<LooseRecord> {
  const inSkill = (...steps: string[]) => path.join(files.folder, ...steps);
  const ifThere = (flag: string, file: string) => (existsSync(file) ? [flag, file] : []);
  const script = inSkill("scripts", "execute_web_playbook.cjs");
  if (!existsSync(script)) return failure("EXECUTOR_MISSING", "execute_web_playbook not found in skill");

  // The random name keeps runs at the same time apart, and "wx" refuses to write over a file that
  // is already there.
  const planFile = path.join(tmpdir(), `tovix-mcp-plan-${randomUUID()}.json`);
  await writeFile(planFile, JSON.stringify(plan), { mode: OWNER_ONLY, flag: "wx" });
  try {
    // The `await` is needed: without it the `finally` would delete the plan while the child may
    // still have to read it.
    return await answerOf([
      script,
      ...[
        "--playbook",
        inSkill("web-system-playbook.json"),
        "--action",
        plan.action ?? "",
        "--plan",
        planFile,
      ],
      ...ifThere("--capability-map", inSkill("capability-map.json")),
      ...ifThere("--storage-state", files.sessionPath),
      ...ifThere("--auth-recipe", files.authRecipePath),
      ...(confirmed ? ["--confirmed"] : []),
      ...["--audit-log", inSkill("audit-log.jsonl")],
    ]);
  } finally {
    // A file that stays must not turn a write that arrived into a failed call.
    await rm(planFile, { force: true }).catch(() => undefined);
  }
}

async function answerOf(args: readonly string[]): Promise<LooseRecord> {
  try {
    // `process.execPath` runs the script with the same executable as this process.
    const child = spawn(process.execPath, args, { stdio: ["ignore", "pipe", "pipe"], windowsHide: true });
    // Both streams are read while waiting for the end, since a child blocks once a pipe that
    // nobody reads is full. `once` rejects on an "error" event, which leads a failed start to the
    // catch below.
    const [stdout, stderr] = await Promise.all([
      text(child.stdout),
      text(child.stderr),
      once(child, "close"),
    ]);
    const said = (stderr || stdout || "no output").slice(0, MAX_MESSAGE);
    // The exit code is not consulted: a record on the standard output is the answer even if the
    // child ended with an error. Otherwise the message quotes the standard error first, cut to 800
    // characters.
    return recordOf(parseJson(stdout)) ?? failure("EXECUTOR_OUTPUT", said);
  } catch (error) {
    return failure("SPAWN_FAILED", errorMessage(error));
  }
}
