import { readFile } from "node:fs/promises";
import path from "node:path";
import { errorMessage } from "../../shared/values/index.ts";
import type { Wording } from "./findings.ts";
import { runChecker } from "./run-checker.ts";

/** What Node says of a text that is broken in every dialect. The rest may be JSX, types, or a module for a bundler. */
const BROKEN =
  /SyntaxError: (?:Unexpected end of input|missing \) after|Unexpected token '[)}\]]'|Invalid or unexpected token|Unterminated|Invalid regular expression)/;
const DECORATOR = /^\s*(?:export\s+)?@\w/m;
/** Unlike the module `py_compile`, this leaves no `__pycache__` in the user's folder. */
const COMPILE_PYTHON =
  "import sys; sys.tracebacklimit = 0; compile(open(sys.argv[1], 'rb').read(), sys.argv[1], 'exec')";

/** `file` is absolute. TypeScript and JSX get no check, since Node takes them for broken JavaScript. */
export async function checkSyntax(file: string, wording: Wording, node = "node"): Promise<string> {
  const extension = path.extname(file).toLowerCase();
  if (extension === ".json") return checkJson(file, wording);
  if (extension === ".py") return checkPython(file, wording);
  return [".js", ".cjs", ".mjs"].includes(extension) ? checkJavaScript(file, wording, node) : "";
}

async function checkJson(file: string, wording: Wording): Promise<string> {
  try {
    // Many programs read their settings with comments and trailing commas.
    JSON.parse(asPlainJson((await readFile(file, "utf8")).replace(/^\ufeff/, "")));
    return "";
  } catch (error) {
    return wording.json(file, errorMessage(error));
  }
}

/** Blanks comments and trailing commas. Strings are matched too, so that nothing inside them is taken for either. */
function asPlainJson(text: string): string {
  const blank = (match: string) => (match.startsWith('"') ? match : " ".repeat(match.length));
  return text
    .replace(/"(?:[^"\\]|\\.)*"|\/\/.*|\/\*[\s\S]*?\*\//g, blank)
    .replace(/"(?:[^"\\]|\\.)*"|,(?=\s*[\]}])/g, blank);
}

/** Away from the workspace, where Windows would look for the program first. */
const run = (program: string, args: readonly string[]) =>
  runChecker(program, args, path.dirname(process.execPath));

async function checkJavaScript(file: string, wording: Wording, node: string): Promise<string> {
  const output = (await run(node, ["--check", file]))?.stderr ?? "";
  return BROKEN.test(output) && !DECORATOR.test(output) ? wording.javaScript(file, output) : "";
}

async function checkPython(file: string, wording: Wording): Promise<string> {
  const args = ["-I", "-c", COMPILE_PYTHON, file];
  const output = ((await run("python3", args)) ?? (await run("python", args)))?.stderr ?? "";
  // Some systems have a `python3` that only offers to install Python, and fails.
  return /^(?:Syntax|Indentation|Tab)Error/m.test(output) ? wording.python(file, output) : "";
}
