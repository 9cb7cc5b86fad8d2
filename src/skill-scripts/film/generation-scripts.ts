/* The image, video and speech skills do the ordering; a film only starts their scripts. */
import { existsSync } from "node:fs";
import path from "node:path";
import { OPEN_DATA } from "../../shared/data-folder/index.ts";
import {
  FILM_PIECE_VARIABLE,
  type GeneratedMediaKind,
  generatedMediaPaths,
} from "../../shared/generated-media/index.ts";
import { runProgram, setting, type Terminal } from "../base/index.ts";
import { firstExisting, lastWords } from "./ffmpeg.ts";

export function resolveScript({ env, script }: Terminal, kind: GeneratedMediaKind): string | undefined {
  const name = `generate-${kind}.cjs`;
  const userData = setting(env, "TOVIX_USER_DATA_DIR");
  return firstExisting(
    setting(env, `TOVIX_${kind.toUpperCase()}_SCRIPT`),
    userData && path.join(userData, OPEN_DATA.skills, `tovix-${kind}-generation`, "scripts", name),
    path.join(path.dirname(script), name),
  );
}

/** Answers the file that the script made. It runs once, since each run is billed. */
export async function spawnSkill(terminal: Terminal, script: string, request: object): Promise<string> {
  const host = firstExisting(setting(terminal.env, "NODE_BIN")) ?? process.execPath;
  const env = { ...terminal.env, [FILM_PIECE_VARIABLE]: "1" };
  const run = await runProgram({ ...terminal, env }, host, [script], JSON.stringify(request));
  if (!run.ok) throw new Error(`${path.basename(script)} failed: ${lastWords(run)}`);
  const [file] = generatedMediaPaths(run.stdout);
  if (!file || !existsSync(file)) throw new Error(`${path.basename(script)} produced no file`);
  return file;
}
