/*
 * The checks of the edit verification as a program, for hosts that run a command after each tool call. It reads the
 * call as JSON on standard input, and answers a problem with exit code 2 and its text on standard error.
 */

import { existsSync } from "node:fs";
import path from "node:path";
import { json } from "node:stream/consumers";
import { fieldsOf, recordsOf, textOf } from "../../../shared/values/index.ts";
import type { Wording } from "../../verify-edit/findings.ts";
import { checkShellOutput } from "../../verify-edit/shell-output.ts";
import { checkStructure } from "../../verify-edit/structure.ts";
import { checkSyntax } from "../../verify-edit/syntax.ts";

/**
 * Cuts the text that is written, not the decision: the exit code depends on the whole finding.
 */
const MAX_MESSAGE_CHARS = 2000;

const notValid = (file: string, declared: string, kind: string) =>
  `generated_media declares ${file} as ${declared} but it is not a valid ${kind} file. Regenerate it.`;

/** The event does not say when its command began. */
const RECENT_MS = 60_000;

const WORDING: Wording = {
  json: (file, message) => `JSON syntax error in ${file}: ${message}`,
  javaScript: (file, output) => `Syntax check failed for ${file}:\n${output}`,
  python: (file, output) => `Python syntax check failed for ${file}:\n${output}`,
  wrongHeader: (file, extension) =>
    `File format check failed: ${file} does not look like a valid ${extension} file (wrong file header). Regenerate it properly.`,
  mediaMissing: (file) =>
    `generated_media declares ${file} but the file does not exist. Generate the file before declaring it.`,
  mediaEmpty: (file) => `generated_media file is empty: ${file}. Regenerate it.`,
  notImage: (file) => notValid(file, "an image", "image"),
  notAudio: (file, type) => notValid(file, type, "audio"),
  notVideo: (file) => notValid(file, "video", "video"),
};

/**
 * Takes the first shape that gives text: a plain string, a string under `content`, or a list of
 * parts there, where the texts "a" and "b" become two lines.
 */
function toolResponseText(response: unknown): string {
  const { content } = fieldsOf(response);
  const parts = recordsOf(content).map(({ text }) => textOf(text));
  return textOf(response) || textOf(content) || parts.join("\n");
}

/**
 * Gives one problem at most; an empty string means that there is nothing to report.
 */
async function firstFinding(event: unknown): Promise<string> {
  const { tool_name: tool, tool_input: input, tool_response: response } = fieldsOf(event);
  if (tool === "Bash")
    return (
      (
        await checkShellOutput(toolResponseText(response), process.cwd(), WORDING, Date.now() - RECENT_MS)
      )[0] ?? ""
    );
  const given = textOf(fieldsOf(input).file_path);
  // Other tools end here, and so does a call without a path, since no file exists at an empty one.
  if (!["Edit", "Write", "MultiEdit"].includes(textOf(tool)) || !existsSync(given)) return "";
  const file = path.resolve(given);
  // The structure is looked at only if the syntax check found nothing.
  return (await checkSyntax(file, WORDING, process.execPath)) || checkStructure(file, WORDING);
}

/**
 * Unreadable input or a check that throws counts as no finding, so a failure in here does not hold
 * up the host's tool call.
 */
const finding = await json(process.stdin)
  .then(firstFinding)
  .catch(() => "");
process.stderr.write(finding.slice(0, MAX_MESSAGE_CHARS));
// Setting the code, in place of calling `process.exit`, lets Node finish writing standard error
// first.
process.exitCode = finding ? 2 : 0;
