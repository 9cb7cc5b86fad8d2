import { existsSync } from "node:fs";
import path from "node:path";
import type { Plugin } from "@opencode-ai/plugin";
import { isFileWritingTool } from "../../shared/turn/index.ts";
import { fieldsOf, textOf } from "../../shared/values/index.ts";
import { failOpen } from "../fail-open.ts";
import { targetPaths } from "../file-tools.ts";
import { livePermissionMode } from "../live-identity.ts";
import { PLUGIN_WORDING } from "./findings.ts";
import { checkLint } from "./lint.ts";
import { checkShellOutput } from "./shell-output.ts";
import { checkDeepStructure, checkStructure } from "./structure.ts";
import { checkSyntax } from "./syntax.ts";

interface Call {
  readonly sessionID: string;
  readonly startedAt: number;
}

const CLOCK_SLACK_MS = 1000;

/** By people, in programs of theirs. */
const READ_AS_THEY_ARE = /\.(?:html?|svg|ics|vcf|txt)$/i;

/** Checks what a tool has just produced, and tells the model in the result, so that it mends it in the same turn. */
export const VerifyEditPlugin: Plugin = async ({ directory }) => {
  const skipsLint = process.env.TOVIX_SKIP_LINT_VERIFY === "1";

  async function checkFile(file: string, engineSessionId: string): Promise<string[]> {
    if (!existsSync(file)) return [];
    // A linter and its settings are code that came with the workspace.
    const mayLint = !skipsLint && livePermissionMode(engineSessionId) === "full";
    return Promise.all([
      checkSyntax(file, PLUGIN_WORDING),
      checkStructure(file, PLUGIN_WORDING).then((finding) => finding || checkDeepStructure(file)),
      mayLint ? checkLint(file, directory) : "",
    ]);
  }

  /** When each running command began, by its call. */
  const startedAt = new Map<string, number>();

  async function check(tool: string, args: unknown, output: string, call: Call): Promise<string[]> {
    if (tool === "bash") {
      const folder = path.resolve(directory, textOf(fieldsOf(args).workdir));
      return checkShellOutput(output, folder, PLUGIN_WORDING, call.startedAt);
    }
    if (!isFileWritingTool(tool)) return [];
    return (
      await Promise.all(targetPaths(args, directory).map((file) => checkFile(file, call.sessionID)))
    ).flat();
  }

  /** Whether they matter there is for the model to judge, so that it hears of the same ones once. */
  const toldOfNumbers = new Set<string>();

  async function adviseOn(tool: string, args: unknown, { sessionID }: Call): Promise<string[]> {
    if (!isFileWritingTool(tool)) return [];
    const files = targetPaths(args, directory).filter(
      (file) => READ_AS_THEY_ARE.test(file) && existsSync(file),
    );
    if (!files.length) return [];
    // Reading Arabic takes patterns that an engine should not wait for as it starts.
    const { turnedNumbersIn } = await import("./turned-numbers.ts");
    const advice = (await Promise.all(files.map(turnedNumbersIn))).flat();
    return advice.filter((one) => {
      const isNew = !toldOfNumbers.has(sessionID + one);
      toldOfNumbers.add(sessionID + one);
      return isNew;
    });
  }

  return {
    "tool.execute.before": failOpen(async ({ tool, callID }) => {
      // A file's time may be coarser than the clock.
      if (tool.toLowerCase() === "bash") startedAt.set(callID, Date.now() - CLOCK_SLACK_MS);
    }),
    "tool.execute.after": failOpen(async ({ tool, args, sessionID, callID }, result) => {
      const output = textOf(result.output);
      const call = { sessionID, startedAt: startedAt.get(callID) ?? Number.POSITIVE_INFINITY };
      startedAt.delete(callID);
      const findings = (await check(tool.toLowerCase(), args, output, call)).filter(Boolean);
      if (findings.length > 0)
        result.output = `${output}\n\n[verify] ${findings.join("\n")}\nFix this before continuing.`;
      for (const advice of await adviseOn(tool.toLowerCase(), args, call))
        result.output += `\n\n[verify] ${advice}`;
    }),
  };
};
