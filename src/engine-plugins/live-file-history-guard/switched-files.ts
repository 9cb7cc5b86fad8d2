import { execFile } from "node:child_process";
import { createHash } from "node:crypto";
import path from "node:path";
import { promisify } from "node:util";
import { distinct } from "../../shared/values/index.ts";
import { repositoryAround } from "../repository-around.ts";

const GIT_TIMEOUT_MS = 2000;
const MAX_LISTED_BYTES = 64 * 1024 * 1024;
const KEPT = ["--branches", "--remotes", "--tags", "--full-history"];

/**
 * Tells whether Git has only gone from one commit to another that was there by then, as with `git switch`: what such a file held is
 * still on a branch, and what it holds is no work of a program.
 */
export async function findSwitched(
  files: readonly string[],
  time: number,
): Promise<(before: Buffer, now: Buffer) => boolean> {
  const folders = distinct(files.flatMap((file) => repositoryAround(path.dirname(file))));
  const idsIn = async (...commits: readonly string[]) =>
    new Set((await Promise.all(folders.map((folder) => listIds(folder, files, commits)))).flat());
  // In whole seconds, and a command may commit at once.
  const until = `--min-age=${Math.floor(time / 1000) - 1}`;
  const [kept, present] = await Promise.all([idsIn(...KEPT, until), idsIn("--no-walk", "HEAD")]);
  return (before, now) => {
    const ids = idsOf(now);
    return idsOf(before).some((id) => kept.has(id)) && ids.some((id) => kept.has(id) && present.has(id));
  };
}

/** Of what commits have in the place of these files. None without Git. */
async function listIds(
  folder: string,
  files: readonly string[],
  commits: readonly string[],
): Promise<string[]> {
  const names = files.map((file) => path.relative(folder, file)).filter((name) => !name.startsWith(".."));
  // What is missing must not be fetched from where the repository came from.
  const asked = ["rev-list", "--objects", "--missing=allow-any", ...commits, "--", ...names];
  const options = { timeout: GIT_TIMEOUT_MS, maxBuffer: MAX_LISTED_BYTES };
  const listed = promisify(execFile)("git", ["-C", folder, "--literal-pathspecs", ...asked], options);
  const { stdout } = await listed.catch(() => ({ stdout: "" }));
  return stdout.split("\n").map((line) => line.split(" ", 1)[0] ?? "");
}

/** Git may keep other ends of lines than it writes into the folder. */
const idsOf = (content: Buffer): string[] =>
  [content, Buffer.from(content.toString("latin1").replaceAll("\r\n", "\n"), "latin1")].map((bytes) =>
    createHash("sha1").update(`blob ${bytes.length}\0`).update(bytes).digest("hex"),
  );
