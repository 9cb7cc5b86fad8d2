import { createHash } from "node:crypto";
import { lstat, mkdir, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import type { Plugin } from "@opencode-ai/plugin";
import { type LooseRecord, recordsOf } from "../../shared/values/index.ts";
import { failOpen } from "../fail-open.ts";
import { omitMiddle } from "../omit-middle.ts";
import { isOff, limitSetting } from "../settings.ts";
import { resultText } from "../tool-result.ts";

const MARKER = "[tovix: large tool output externalized]";
/** The engine has cut the output already, and only its own file holds the whole. */
const ENGINE_NOTICE = /Full output saved to: (.+)/;

/** Keeps one giant result from flooding the context: the model gets its start and end, and a file with the whole. */
export const LargeOutputGuardPlugin: Plugin = async ({ directory, worktree }) => {
  const limit = limitSetting("TOVIX_TOOL_OUTPUT_MAX_CHARS", 32_000, 8000);
  const base = directory || worktree || process.env.OPENCODE_PROJECT_DIR || process.cwd();
  return {
    "tool.execute.after": failOpen(async ({ tool }, result) => {
      const text = resultText(result) ?? "";
      if (isOff("TOVIX_TOOL_OUTPUT_GUARD") || text.length <= limit || text.includes(MARKER)) return;
      const file =
        ENGINE_NOTICE.exec(text)?.[1]?.trim() ??
        (await writeSidecar(base, tool, text)
          .catch(() => writeSidecar(tmpdir(), tool, text))
          .catch(() => ""));
      replaceText(result, boundToolOutput(text, limit, file));
    }),
  };
};

async function writeSidecar(base: string, tool: string, text: string): Promise<string> {
  let folder = base;
  for (const name of [".tovix-work", "tool-output"]) {
    folder = path.join(folder, name);
    await mkdir(folder, { recursive: true });
    // A link that came with the workspace would lead the file out of it.
    if ((await lstat(folder)).isSymbolicLink()) throw new Error(`${folder} is a link`);
  }
  const stem = (tool || "output").replace(/[^\w-]/g, "_").slice(0, 40);
  const file = path.join(folder, `${stem}-${createHash("sha1").update(text).digest("hex").slice(0, 12)}.txt`);
  await rm(file, { force: true });
  await writeFile(file, text, { flag: "wx", mode: 0o600 });
  return file;
}

function boundToolOutput(text: string, limit: number, file: string): string {
  const notice = `${MARKER}: this tool output was ${text.length} chars; the middle was omitted to keep the model context small.`;
  const reference = file && ` Full output saved to ${file} — read that file if you need the omitted part.`;
  return omitMiddle(text, limit, 400, () => notice + reference);
}

function replaceText(result: LooseRecord, text: string): void {
  if (typeof result.output === "string") result.output = text;
  else
    result.content = [
      { type: "text", text },
      ...recordsOf(result.content).filter(({ type }) => type !== "text"),
    ];
}
