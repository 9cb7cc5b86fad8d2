/*
 * Runs a linter over one file and returns its findings as text, or an empty string when there is
 * nothing to tell. JavaScript and TypeScript go to ESLint, which is used only if it lies in a
 * `node_modules` folder of the workspace, while Python falls back to a `ruff` found by its bare
 * name.
 */
import { existsSync } from "node:fs";
import path from "node:path";
import { runChecker } from "./run-checker.ts";

const SEARCH_DEPTH = 8;
/** Both linters answer 1 for findings, and 2 when they could not work. */
const FOUND_PROBLEMS = 1;

export async function checkLint(file: string, workspace: string): Promise<string> {
  if (/\.[cm]?[jt]sx?$/i.test(file)) {
    const eslint = findLocalBin("eslint", file, workspace);
    const result = eslint ? await runChecker(eslint, ["--quiet", file], workspace) : null;
    return result?.exitCode === FOUND_PROBLEMS && result.stdout
      ? `Lint errors in ${file}:\n${result.stdout}`
      : "";
  }
  if (!/\.py$/i.test(file)) return "";
  const ruff = findLocalBin("ruff", file, workspace) || "ruff";
  const result = await runChecker(ruff, ["check", "--quiet", file], workspace);
  return result?.exitCode === FOUND_PROBLEMS
    ? `Ruff issues in ${file}:\n${result.stdout || result.stderr}`
    : "";
}

/** The nearest one from the file's folder upwards, and none from outside the workspace. */
function findLocalBin(name: string, file: string, workspace: string): string {
  const way = path.relative(workspace, path.dirname(file));
  const steps = way.split(path.sep).filter(Boolean);
  if (steps[0] === ".." || path.isAbsolute(way)) return "";
  const program = process.platform === "win32" ? `${name}.cmd` : name;
  // For `src/a/b.ts` the depths 2, 1 and 0 look in `src/a`, `src` and the workspace itself. With
  // ten folders the loop ends after depth 3, so the workspace root is not reached.
  for (let depth = steps.length; depth >= 0 && depth > steps.length - SEARCH_DEPTH; depth -= 1) {
    const candidate = path.join(workspace, ...steps.slice(0, depth), "node_modules", ".bin", program);
    if (existsSync(candidate)) return candidate;
  }
  return "";
}
