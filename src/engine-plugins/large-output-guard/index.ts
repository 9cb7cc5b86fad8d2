import { createHash } from "node:crypto";
import { readFile, rm, stat, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import type { Plugin } from "@opencode-ai/plugin";
import { fieldsOf, type LooseRecord, recordsOf, textOf } from "../../shared/values/index.ts";
import { failOpen } from "../fail-open.ts";
import { omitMiddle } from "../omit-middle.ts";
import { isOff, limitSetting } from "../settings.ts";
import { resultText } from "../tool-result.ts";
import { makeWorkFolder } from "../work-folder.ts";
import { inReadableLines } from "./readable-lines.ts";

const MARKER = "[tovix: large tool output externalized]";
/** The engine has cut the output already, and only its own file holds the whole. */
const ENGINE_NOTICE = /Full output saved to: (.+)/;
const MAX_ENGINE_FILE_BYTES = 32 * 1024 * 1024;

/** Keeps one giant result from flooding the context: the model gets its start and end, and a file with the whole. */
export const LargeOutputGuardPlugin: Plugin = async ({ directory, worktree }) => {
  const limit = limitSetting("TOVIX_TOOL_OUTPUT_MAX_CHARS", 32_000, 8000);
  const base = directory || worktree || process.env.OPENCODE_PROJECT_DIR || process.cwd();
  return {
    "tool.execute.after": failOpen(async ({ tool }, result) => {
      const given = resultText(result) ?? "";
      if (isOff("TOVIX_TOOL_OUTPUT_GUARD") || given.includes(MARKER)) return;
      const laidOut = await engineFileInLines(result, given).catch(() => "");
      if (!laidOut && given.length <= limit) return;
      const page = !laidOut && tool === "read" && firstPage(given, limit);
      if (page) return replaceText(result, page);
      const text = laidOut || inReadableLines(given);
      const file =
        (!laidOut && ENGINE_NOTICE.exec(given)?.[1]?.trim()) ||
        (await writeSidecar(base, tool, text)
          .catch(() => writeSidecar(tmpdir(), tool, text))
          .catch(() => ""));
      replaceText(result, boundToolOutput(text, limit, file));
    }),
  };
};

/**
 * A file is read on by its lines. With a gap in the middle, the engine's hint at the end would lead past what is left
 * out. Empty for what has no numbered lines.
 */
function firstPage(text: string, limit: number): string {
  const lines = [...text.slice(0, limit - 200).matchAll(/^(\d+): /gm)].map(({ index, 1: number }) => ({
    index,
    number,
  }));
  const [first, next] = [lines[0], lines.at(-1)];
  const end = text.lastIndexOf("\n</content>");
  if (!first || !next || first === next || end < next.index) return "";
  const hint = `(Output capped. Showing lines ${first.number}-${Number(next.number) - 1}. Use offset=${next.number} to continue.)`;
  return `${text.slice(0, next.index)}\n${hint}${text.slice(end)}`;
}

/**
 * The engine keeps the last lines of a long output, so of one long line nothing or a fragment is left. Empty where its
 * file can be read as it is.
 */
async function engineFileInLines({ metadata }: LooseRecord, given: string): Promise<string> {
  // Not the path in the text: whatever a command prints could name a file there.
  const file = textOf(fieldsOf(metadata).outputPath);
  if (!file || (await stat(file)).size > MAX_ENGINE_FILE_BYTES) return "";
  const whole = await readFile(file, "utf8");
  const laidOut = inReadableLines(whole);
  return laidOut === whole ? "" : laidOut + notesAfter(given, whole);
}

/** Other plug-ins may have added notes to what the engine has kept. */
function notesAfter(given: string, whole: string): string {
  const ends = [whole.trimEnd().slice(-200), "(no output)"];
  const end = ends.find((each) => given.includes(each)) ?? given;
  return given.slice(given.lastIndexOf(end) + end.length);
}

async function writeSidecar(base: string, tool: string, text: string): Promise<string> {
  const folder = await makeWorkFolder(base, "tool-output");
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
