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

  async function check(tool: string, args: unknown, output: string, sessionID: string): Promise<string[]> {
    if (tool === "bash")
      return checkShellOutput(
        output,
        path.resolve(directory, textOf(fieldsOf(args).workdir)),
        PLUGIN_WORDING,
      );
    if (!isFileWritingTool(tool)) return [];
    return (await Promise.all(targetPaths(args, directory).map((file) => checkFile(file, sessionID)))).flat();
  }

  return {
    "tool.execute.after": failOpen(async ({ tool, args, sessionID }, result) => {
      const output = textOf(result.output);
      const findings = (await check(tool.toLowerCase(), args, output, sessionID)).filter(Boolean);
      if (findings.length > 0)
        result.output = `${output}\n\n[verify] ${findings.join("\n")}\nFix this before continuing.`;
    }),
  };
};
