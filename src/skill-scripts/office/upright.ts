/* How a photographed or scanned page lies is told by its words alone: a phone that is held flat above a letter can't tell its direction. */
import { readFile } from "node:fs/promises";
import { setImmediate } from "node:timers/promises";
import { runProgram } from "../base/child-program.ts";
import { type Environment, setting } from "../base/index.ts";
import { keepTurn, keptTurn } from "./pdf/kept-readings.ts";

/** The shell tool ends after two minutes. */
export const MOST_SEARCH_SECONDS = 30;

/**
 * In degrees, by which each picture has to be turned for its words to stand upright. 0 where that isn't clear, or not found in time. What
 * an earlier run has found is not looked for again.
 */
export async function turnsOf(
  files: readonly string[],
  env: Environment,
  until = Number.POSITIVE_INFINITY,
): Promise<number[]> {
  const script = setting(env, "TOVIX_EXTRACT_SCRIPT");
  if (!script || !files.length) return files.map(() => 0);
  const pictures = await Promise.all(
    files.map(async (file) => {
      const content = await readFile(file);
      return { file, content, turn: await keptTurn(script, content) };
    }),
  );
  const unknown = pictures.filter(({ turn }) => turn === null);
  const seconds = Math.min(MOST_SEARCH_SECONDS, Math.round((until - Date.now()) / 1000));
  if (unknown.length && seconds > 0) {
    const args = [script, "--turns", `${seconds}`, ...unknown.map(({ file }) => file)];
    const { stdout } = await runProgram({ env, cwd: "." }, process.execPath, args);
    const found = stdout.split("\n");
    for (const [index, picture] of unknown.entries()) {
      if (!/^\d+$/.test(found[index] ?? "")) continue;
      picture.turn = Number(found[index]);
      await keepTurn(script, picture.content, picture.turn);
    }
  }
  return pictures.map(({ turn }) => turn ?? 0);
}

let asked: { readonly files: string[]; readonly turns: Promise<number[]> } | undefined;

/** Of one picture. Those that are asked for at once are looked at side by side by one program, and share its time. */
export async function turnOf(file: string): Promise<number> {
  if (!asked) {
    const files: string[] = [];
    const turns = setImmediate().then(() => {
      asked = undefined;
      // Whoever loads a file that can't be read tells that.
      return turnsOf(files, process.env).catch(() => []);
    });
    asked = { files, turns };
  }
  const { files, turns } = asked;
  const index = files.push(file) - 1;
  return (await turns)[index] ?? 0;
}
