import { createHash } from "node:crypto";
import { readFile, rm, stat, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import type { Plugin } from "@opencode-ai/plugin";
import { fieldsOf, type LooseRecord, recordsOf, textOf } from "../../shared/values/index.ts";
import { cutNotice, isCut } from "../cut-notice.ts";
import { failOpen } from "../fail-open.ts";
import { isOff, limitSetting } from "../settings.ts";
import { resultText } from "../tool-result.ts";
import { makeWorkFolder } from "../work-folder.ts";
import { inReadableLines } from "./readable-lines.ts";

const MAX_ENGINE_FILE_BYTES = 32 * 1024 * 1024;
const HEAD_SHARE = 0.7;
const NOTICE_CHARS = 700;

/** Keeps one giant result from flooding the context: the model gets its start and end, and a file with the whole. */
export const LargeOutputGuardPlugin: Plugin = async ({ directory, worktree }) => {
  const limit = limitSetting("TOVIX_TOOL_OUTPUT_MAX_CHARS", 32_000, 8000);
  const base = directory || worktree || process.env.OPENCODE_PROJECT_DIR || process.cwd();
  return {
    "tool.execute.after": failOpen(async ({ tool }, result) => {
      const given = resultText(result) ?? "";
      if (isOff("TOVIX_TOOL_OUTPUT_GUARD") || isCut(given)) return;
      // Not the path in the text: whatever a command prints could name a file there.
      const engineFile = textOf(fieldsOf(result.metadata).outputPath);
      if (!engineFile && given.length <= limit) return;
      // The engine's own words on it are true, and the numbers of its lines are not known.
      if (engineFile && (await stat(engineFile)).size > MAX_ENGINE_FILE_BYTES) return;
      const page = !engineFile && tool === "read" && firstPage(given, limit);
      if (page) return replaceText(result, page);
      const whole = engineFile ? await readFile(engineFile, "utf8") : given;
      const notes = engineFile ? notesAfter(given, whole) : "";
      const text = inReadableLines(whole);
      const isShown = text.length <= limit;
      const file = isShown
        ? ""
        : text === whole && engineFile
          ? engineFile
          : await writeSidecar(base, tool, text)
              .catch(() => writeSidecar(tmpdir(), tool, text))
              .catch(() => "");
      // Other conversations could read what nobody is told of.
      if (engineFile && (isShown || file) && file !== engineFile) await rm(engineFile, { force: true });
      if (isShown) return replaceText(result, text + notes);
      replaceText(result, boundToolOutput(text, limit, file) + notes);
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

/** Of a document only its beginning may have been meant to be read, and of a failure the end. */
function boundToolOutput(text: string, limit: number, file: string): string {
  const head = text.slice(0, text.lastIndexOf("\n", limit * HEAD_SHARE));
  const tailStart = text.indexOf("\n", text.length - limit * (1 - HEAD_SHARE) + NOTICE_CHARS);
  const tail = tailStart < 0 ? "" : text.slice(tailStart + 1);
  const next = head.split("\n").length + 1;
  const last = text.slice(0, text.length - tail.length).split("\n").length - 1;
  return `${head}\n\n${cutNotice(text.length, file, [next, last])}\n\n${tail}`;
}

function replaceText(result: LooseRecord, text: string): void {
  if (typeof result.output === "string") result.output = text;
  else
    result.content = [
      { type: "text", text },
      ...recordsOf(result.content).filter(({ type }) => type !== "text"),
    ];
}
