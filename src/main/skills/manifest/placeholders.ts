import path from "node:path";
import { builtScriptsDir, userDataPath } from "../../config/index.ts";
import { ensureRuntimeNodeShim } from "../../runtime-packs/index.ts";
import type { SkillManifest } from "./manifest.ts";

/** Each token works on the result of those before it, so a few hostile ones could fill the memory. */
const MAX_GROWTH_CHARS = 4 * 1024 * 1024;

/** What each token stands for in a skill that is installed in `skillDir`. Makes sure that the script launcher exists. */
export function buildReplacements(
  skillDir: string,
  manifest: Pick<SkillManifest, "placeholders"> | null,
): Map<string, string> {
  const replacements = new Map([
    ["{{NODE_BIN}}", ensureRuntimeNodeShim()],
    ["{{SKILL_DIR}}", skillDir],
    ["{{USER_DATA}}", userDataPath()],
    ["{{RUNTIME_SCRIPTS_DIR}}", builtScriptsDir()],
  ]);
  for (const [token, relative] of Object.entries(manifest?.placeholders ?? {}))
    if (token && relative !== undefined) replacements.set(token, path.join(skillDir, relative));
  return replacements;
}

/** The text as it was before its skill was installed here, for another computer. */
export function restorePlaceholders(text: string, replacements: ReadonlyMap<string, string>): string {
  // The longest first: a file of the skill also begins with the skill's folder.
  const paths = [...replacements].filter(([, value]) => path.isAbsolute(value));
  return paths
    .sort(([, one], [, other]) => other.length - one.length)
    .reduce((rest, [token, value]) => rest.replaceAll(value, token), text);
}

/** Replaces literally, in the map's order. Throws a `RangeError` when the text would grow beyond all reason. */
export function applyPlaceholders(text: string, replacements: ReadonlyMap<string, string>): string {
  let result = text;
  for (const [token, value] of replacements) {
    const pieces = result.split(token);
    const length = result.length + (pieces.length - 1) * (value.length - token.length);
    if (length > text.length + MAX_GROWTH_CHARS)
      throw new RangeError("The placeholders make the text too long.");
    result = pieces.join(value);
  }
  return result;
}
