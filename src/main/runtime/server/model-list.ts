import { existsSync } from "node:fs";
import path from "node:path";
import { fieldsOf } from "../../../shared/values/index.ts";
import { writeFileAtomic } from "../../base/index.ts";

/**
 * The engine spends two fifths of its start on its built-in list of all makers' models. That list can add something
 * only to a provider which bears a maker's name, so an engine with none but ours gets an empty one.
 */
export function modelListEnv(configContent: string, dataFolder: string): Record<string, string> {
  const providers = Object.keys(fieldsOf(fieldsOf(JSON.parse(configContent)).provider));
  if (!providers.every((id) => id.startsWith("tovix"))) return {};
  const file = path.join(dataFolder, "no-models.json");
  if (!existsSync(file)) writeFileAtomic(file, "{}");
  return { OPENCODE_MODELS_PATH: file };
}
